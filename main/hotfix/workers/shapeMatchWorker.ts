/*
 * Answers shape matching requests by their id, with the result as the reply's data.
 */
import { ReqIdWorkerRpc, replyingWith } from './req-id-rpc';
import { getShapeMatchResult } from './shape-placement';

const operations = { getShapeMatchResult };
export type ShapeMatchOperations = typeof operations;

const rpc = new ReqIdWorkerRpc();
rpc.setup(replyingWith(rpc, operations));
