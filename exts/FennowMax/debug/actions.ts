/*
 * Builds the two button groups of a developer panel, one for the job and one for the laser head.
 * Building them only creates closures: a method of the extension runs when its button is pressed,
 * through the call history handed in. Field values are likewise read at the press, from the object
 * passed as values. A call that can be refused gets callbacks that turn the refusal into an error.
 */
import type { DebugAction, DebugButton, DebugGroupRecord, DebugValues } from '@/ui/dev-kit/debug-action';
import type { CallHistory } from '@/ui/dev-kit/use-call-history';
import type { FennowMaxExt } from '../device/fennow-max-ext';
import { frameOpenProject, OPEN_PROJECT, sendOpenProject } from './open-project';

/**
 * Starting values in millimetres. The names must match the field keys further down, since the
 * buttons read the values by them.
 */
export const debugValues = { x: 100, y: 100, thickness: 3 };

export function debugGroups(
  ext: FennowMaxExt,
  history: CallHistory,
  values: DebugValues & typeof debugValues,
): DebugGroupRecord[] {
  // The method text serves twice, as the busy key and as the name under which the history runs the
  // call, so two buttons with one text would share a key.
  const button = (
    text: string,
    method: string,
    call: () => unknown,
    type?: DebugButton['type'],
  ): DebugButton => ({
    text,
    type,
    busyKey: method,
    press: () => history.run(method, undefined, call),
  });
  // Fields may hand back text, so '12.5' becomes 12.5 here. It is a function so that each press
  // takes the current numbers.
  const place = () => ({ x: Number(values.x), y: Number(values.y) });
  // Throws the resolved code of the refused check, or the check's own key if none is found.
  const refuse = (check: string) => {
    throw new Error(ext.resolveCheckCode(check) ?? check);
  };
  const pass = async (run?: () => unknown) => run?.();

  // Pausing goes through the checks and so needs both callbacks. Cancelling and ending a frame
  // take none, as they go to the machine unchecked.
  const job: DebugAction[] = [
    {
      title: OPEN_PROJECT,
      note: '生成当前工程的加工文件；上传后按设备按钮开始或继续',
      buttons: [
        button('走边框', 'frameOpenProject()', () => frameOpenProject(ext)),
        button('上传设计', 'sendOpenProject()', () =>
          sendOpenProject(ext, (fraction) => ext.logDebug('upload', fraction)),
        ),
      ],
    },
    {
      title: 'ext',
      note: '暂停与取消当前任务',
      // A function, so the status is read anew at each call. Without a status it shows a dash, and
      // without a task nothing after it.
      text: () => `${ext.deviceInfo.currentStatus ?? '-'}  ${ext.deviceInfo.taskId ?? ''}`,
      buttons: [
        button('暂停', 'pauseProcessing()', () => ext.pauseProcessing(pass, refuse)),
        button('取消', 'job.cancel()', () => ext.job.cancel(), 'danger'),
        button('停走边框', 'stopWalkBorder()', () => ext.stopWalkBorder(), 'danger'),
      ],
    },
  ];
  // Reading the position calls the apis directly and needs them to be set, as they can be null.
  // Moving and measuring go through methods that run their checks first.
  const head: DebugAction[] = [
    {
      title: 'moveGoToWithCheck() / measure()',
      fields: [
        { key: 'x', label: 'X (mm)', type: 'number' },
        { key: 'y', label: 'Y (mm)', type: 'number' },
      ],
      buttons: [
        button('移动', 'moveGoToWithCheck()', () => ext.moveGoToWithCheck(place())),
        button('测高', 'measure()', () => ext.measure(place())),
        button('位置', 'getHeadPosition()', () => ext.apis!.getHeadPosition!(), 'default'),
      ],
    },
    {
      title: 'autoFocus() / handFocus()',
      fields: [{ key: 'thickness', label: '厚度 (mm)', type: 'number' }],
      buttons: [
        button('自动对焦', 'autoFocus()', () => ext.autoFocus()),
        button('手动对焦', 'handFocus()', () => ext.handFocus(Number(values.thickness))),
        button('复位', 'resetHome()', () => ext.resetHome(), 'warning'),
      ],
    },
    {
      title: 'applyLaserPower()',
      note: '按当前激光头更新参数',
      buttons: [
        button('刷新激光头', 'refreshHead()', () => ext.refreshHead(), 'default'),
        button('应用', 'applyLaserPower()', () => ext.applyLaserPower()),
      ],
    },
    {
      title: 'openCalibration()',
      note: '校准激光与红十字的偏移',
      buttons: [
        button('开始校准', 'openCalibration()', () => ext.openCalibration('LASER', 'DeviceSettings')),
        button('已存偏移', 'getLaserCalibPoints()', () => ext.getLaserCalibPoints(), 'default'),
      ],
    },
  ];
  return [
    { title: '加工', actions: job },
    { title: '激光头', actions: head },
  ];
}
