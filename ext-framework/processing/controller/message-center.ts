/*
 * Posts a notice for two job states, taken from a fixed table, and stays silent for other states
 * and for jobs that are not this app's own.
 */
import type { ProcessingExt } from './processing-ext';

const MESSAGES: Readonly<Record<string, { title: string; content: string }>> = {
  DISCONNECT: {
    title: 'device.message.device_disconnect_title',
    content: 'device.message.device_disconnect_content',
  },
  FINISH_PROCESS: {
    title: 'device.message.task_finish_title',
    content: 'device.message.task_finish_content',
  },
};

/** Tells the host's message center when the job of this app has finished or its machine is disconnected. */
export function postJobMessage(ext: ProcessingExt, state: string): void {
  // Object.hasOwn keeps inherited names such as 'toString' from passing as a message.
  const message = Object.hasOwn(MESSAGES, state) ? MESSAGES[state] : undefined;
  if (!message) return;
  const { deviceInfo, shownName, appContext, latestDeviceMessageId, messageEventNames } = ext;
  const { snCode = '', taskId } = deviceInfo;
  // Without task ids there is nothing to compare, so a job counts as own unless the parsed job is
  // a frame.
  const isOwnJob = ext.supportTaskId
    ? taskId === ext.taskManager.getTask(snCode).id
    : !ext.dataParser?.isWalkBorder;
  if (!isOwnJob) return;
  void ext.postMessageToMain(messageEventNames.SendToMessageCenter!, {
    uuid: `${snCode}${state}${latestDeviceMessageId}`,
    category: 'device',
    title: `${shownName} ${appContext.t(message.title)}  `,
    content: appContext.t(message.content),
    isNotify: true,
    isModal: false,
  });
}
