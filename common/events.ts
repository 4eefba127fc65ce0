/**
 * The one event emitter of all layers. Give it a map from event name to listener arguments:
 * `class Link extends EventEmitter<{ close: [code: number] }>`.
 */
export { EventEmitter } from 'eventemitter3';
