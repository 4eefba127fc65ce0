/*
 * Constructing the RPC object puts fetchProjectCacheUpdateInfo on offer to the worker's callers.
 */
import { PortReplyWorkerRpc } from './port-reply-rpc';
import { fetchProjectCacheUpdateInfo } from './project-cache';

const operations = { fetchProjectCacheUpdateInfo };
export type CacheOperations = typeof operations;

new PortReplyWorkerRpc(operations);
