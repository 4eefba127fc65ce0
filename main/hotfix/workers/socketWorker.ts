/*
 * Connects a device socket's operations to the worker's channel; they reply themselves.
 */
import { DeviceSocket } from './device-socket';
import { ReqIdWorkerRpc } from './req-id-rpc';

const rpc = new ReqIdWorkerRpc();
rpc.setup(new DeviceSocket(rpc).operations);
