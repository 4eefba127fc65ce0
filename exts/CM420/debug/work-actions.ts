import type { DebugGroupRecord } from '@/ui/dev-kit/debug-action';
import { dump } from '@/ui/dev-kit/dump';
import type { Cm420Apis } from '../api/requests';
import type { Cm420Ext } from '../device/cm420-ext';
import { cm420MqttTopics } from '../reports/topics';
import type { Call } from './action-maker';
import type { GavroDebugPage } from './debug-page';
import { WORK_STATUS_SIM_OPTIONS } from './debug-values';
import type { useWorkState } from './use-work-state';

/** Feeds the app a report as if it came from the machine. */
const inject = (ext: Cm420Ext, data: object) => ext.deviceMqttMsgParsing({ url: '', method: 'REPORT', data });

export function processingGroup(
  { ext, values, make: { action } }: GavroDebugPage,
  { processing, query }: ReturnType<typeof useWorkState>,
): DebugGroupRecord {
  const control = (text: string, name: keyof Cm420Apis, order: string, type?: Call['type']): Call => ({
    text: `${text} ${order}`,
    name,
    type,
    args: () => ({ action: order }),
    run: () => ext.apis![name]!(),
  });
  const describe = () => {
    const { workStatus = '—', parsedEvent, lastReportAt = '—', reportCount, running } = processing;
    return [
      `当前 workStatus： ${workStatus}`,
      `解析加工事件： ${parsedEvent ?? '（非加工生命周期态）'}`,
      `最近更新：${lastReportAt} （累计 ${reportCount} 次状态变化）`,
      ...(running ? [`running：${dump(running)}`] : []),
    ].join('\n');
  };
  return {
    title: "加工控制与状态（A'-2 验证）",
    actions: [
      action(
        '设备运行态（实时上报）',
        '订阅 UPDATE_DEVICE_INFO；PC 端开始 / 暂停 / 取消加工后此处应自动刷新',
        [{ text: '主动查询 getRunningStatus', name: 'getRunningStatus', run: query }],
        { text: describe },
      ),
      action(
        '加工控制下发',
        '/project/device/control?action=…（START 需设备已载入任务，bring-up 由 PC 起加工）',
        [
          control('开始', 'startProcess', 'START'),
          control('暂停', 'pausePrint', 'PAUSE'),
          control('继续', 'resumePrint', 'RESUME'),
          control('取消', 'cancelPrint', 'CANCEL', 'danger'),
        ],
      ),
      action(
        '模拟上报 workStatus',
        '只影响本页，不下发设备',
        [
          {
            text: '模拟注入',
            get name() {
              return `simulateStatus(${values.simWorkStatus})`;
            },
            args: () => ({ [cm420MqttTopics.DEVICE_STATE]: { mode: values.simWorkStatus } }),
            run: (data: object) => inject(ext, data),
          },
        ],
        { fields: [{ key: 'simWorkStatus', type: 'select', options: WORK_STATUS_SIM_OPTIONS }] },
      ),
    ],
  };
}

const stateText = (name: string, state: boolean | undefined, on: string, off: string) =>
  state === undefined ? undefined : `${name}： ${state ? on : off}`;

export function sensorGroup({ ext, make: { action } }: GavroDebugPage): DebugGroupRecord {
  return {
    title: '传感器',
    actions: [
      action('getLidState()', '读取舱盖开合状态', [{ name: 'getLidState', run: () => ext.getLidState() }], {
        text: () => stateText('舱盖状态', ext.deviceInfo.lidState, '打开中', '已关闭'),
      }),
      action(
        'getPalletState()',
        '读取托盘在位状态',
        [{ name: 'getPalletState', run: () => ext.getPalletState() }],
        { text: () => stateText('托盘状态', ext.deviceInfo.palletState, '未在位', '在位') },
      ),
    ],
  };
}

export function firmwareGroup({ ext, make: { action } }: GavroDebugPage): DebugGroupRecord {
  async function update() {
    const updateInfo = await ext.checkFirmwareHasUpdate();
    if (!updateInfo?.shouldUpdate) return { message: '当前已是最新版本' };
    await ext.startFirmwareUpdate(updateInfo);
    return { message: '固件升级已启动', updateInfo };
  }
  return {
    title: '固件管理',
    actions: [
      action('checkFirmwareHasUpdate()', '检查固件是否有更新', [
        { name: 'checkFirmwareHasUpdate', run: () => ext.checkFirmwareHasUpdate() },
      ]),
      action('updateFirmware()', '检测新版本并启动固件升级（多包 OTA）', [
        { name: 'updateFirmware', text: '检查并升级', run: update },
      ]),
    ],
  };
}

const ALARMS: [text: string, type: Call['type'], code: number, level: string, message: string][] = [
  ['5008 撞头', 'warning', 5008, 'WARNING', 'touch'],
  ['5007 倾斜', 'warning', 5007, 'WARNING', ''],
  ['5021 喷墨', 'warning', 5021, 'ERROR', ''],
  ['5008(NOTICE 应被过滤)', undefined, 5008, 'NOTICE', 'touch'],
  ['🔥 火焰·疑似(WARNING)', 'danger', 1001, 'WARNING', 'flame'],
  ['🔥 火焰·严重(ERROR)', 'danger', 1001, 'ERROR', 'flame'],
];

export function otherGroup({ ext, make: { action, raw } }: GavroDebugPage): DebugGroupRecord {
  const alarm = ([text, type, code, level, message]: (typeof ALARMS)[number]): Call => ({
    text,
    type,
    name: `simulateDeviceAlarm(${code}/${level})`,
    args: () => ({
      [cm420MqttTopics.DEVICE_ALARM]: [{ info: { code, message }, level, timestamp: Date.now() }],
    }),
    run: (data: object) => inject(ext, data),
  });
  return {
    title: '其他 / 原始接口',
    actions: [
      action(
        '状态 / 日志',
        '运行状态、设备状态同步、操作日志、日志打包',
        [{ name: 'getDeviceLog', text: '日志打包', run: () => ext.getDeviceLog() }],
        {
          buttons: [
            raw('运行状态', 'getRunningStatus'),
            raw('状态同步', 'deviceStateSync'),
            raw('操作日志', 'getOperateLog'),
            raw('错误追踪', 'getErrorTracking'),
          ],
        },
      ),
      action(
        '拍照 / 火焰记录',
        '远景拍照走完整链路（采图、矫正、回填背景）；远景采图只触发设备采集',
        [{ name: 'setBackGroundImg', text: '远景拍照(刷新背景)', run: () => ext.setBackGroundImg() }],
        {
          buttons: [
            raw('远景采图(raw)', 'captureGlobalImage'),
            raw('近景拍照', 'captureLocalImage'),
            raw('侧边拍照', 'captureSideImage'),
            raw('火焰图片', 'getFlamePicture'),
            raw('清除火焰记录', 'resetFireRecord', 'warning'),
          ],
        },
      ),
      {
        title: '加工控制',
        note: '仅调试用，真机操作前确认设备安全状态',
        buttons: [
          raw('开始', 'startProcess'),
          raw('暂停', 'pausePrint', 'warning'),
          raw('恢复', 'resumePrint'),
          raw('取消', 'cancelPrint', 'danger'),
          raw('停止走边框', 'stopWalkBorder', 'danger'),
        ],
      },
      action(
        '模拟告警上报（调试）',
        '注入一条假告警，走完整链路直到原生弹窗，用于定位不弹窗的环节。火焰码 1001：WARNING 为疑似，ERROR 为严重',
        ALARMS.map(alarm),
      ),
      action('系统', '恢复出厂设置（需设备空闲）', [
        { name: 'clearDeviceData', text: '恢复出厂', type: 'danger', run: () => ext.clearDeviceData() },
      ]),
    ],
  };
}
