/*
 * Serves two image tracing operations and replies on the port sent along.
 */
import { findPath, imageDataToBitmap } from './bitmap-trace';
import { PortReplyWorkerRpc } from './port-reply-rpc';

const operations = { imageDataToBitmap, findPath };
export type PotraceOperations = typeof operations;

new PortReplyWorkerRpc(operations);
