/*
 * Answers `combinedPath` requests on the port that comes with each one.
 */
import { combinedPath } from './combine-paths';
import { PortReplyWorkerRpc } from './port-reply-rpc';

const operations = { combinedPath };
export type SvgPathCombinedOperations = typeof operations;

new PortReplyWorkerRpc(operations);
