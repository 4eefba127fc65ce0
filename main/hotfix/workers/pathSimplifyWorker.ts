/*
 * Simplifies paths on request and replies on the port sent along.
 */
import { simplifyPath } from './kernels/path-simplify';
import { PortReplyWorkerRpc } from './port-reply-rpc';

const operations = { simplifyPath };
export type PathSimplifyOperations = typeof operations;

new PortReplyWorkerRpc(operations);
