/**
 * The event emitter for all layers. Its type parameter maps event names to listener arguments: `class Link extends
 * EventEmitter<{ close: [code: number] }>`.
 */
export { EventEmitter } from 'eventemitter3';
