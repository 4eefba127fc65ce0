import { joinTables } from '../core/join-apis';
import { historyRequests } from '../history/history-requests';
import { modeRequests } from '../modes/mode-requests';
import { selectionRequests } from '../selection/selection-requests';
import { displayRequests } from './display-requests';
import { layerRequests } from './layer-requests';
import { registryRequests } from './registry-requests';
import { toolRequests } from './tool-requests';

/** All requests that plugins and edit modes can send, from the tables of all folders. */
export const canvasRequests = joinTables([
  selectionRequests,
  modeRequests,
  historyRequests,
  displayRequests,
  layerRequests,
  toolRequests,
  registryRequests,
]);
