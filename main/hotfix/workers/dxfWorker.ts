/*
 * Answers calls to `preprocess` from outside the worker, through a request-id RPC.
 */
import { preprocess } from './dxf/preprocess';
import { ReqIdWorkerRpc, replyingWith } from './req-id-rpc';

const operations = { preprocess };
export type DxfOperations = typeof operations;

const rpc = new ReqIdWorkerRpc();
rpc.setup(replyingWith(rpc, operations));
