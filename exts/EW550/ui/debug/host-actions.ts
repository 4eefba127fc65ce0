/*
 * Gives the debug page its view of the host's service: `serviceState` reads the present values as
 * rows, and `hostGroups` builds the cards whose buttons call the service. The service is looked up
 * at each reading or query, so one that appears later is found without rebuilding the cards. Quick
 * queries go through `ask` and the call history, while the connection buttons use the handlers
 * from `connectionCalls`.
 */
import type { DebugAction, DebugGroupRecord, DebugValues } from '@/ui/dev-kit/debug-action';
import { dump } from '@/ui/dev-kit/dump';
import type { CallHistory } from '@/ui/dev-kit/use-call-history';
import { connectionCalls } from '../../../cloud-reports/debug/connection-calls';
import {
  extService,
  type HostExtService,
  isAccountOnline,
  summaryOf,
} from '../../../cloud-reports/debug/host-services';

/**
 * Each name is called as a method without arguments, so a name added here must be callable that
 * way.
 */
type Question =
  'connected' | 'extId' | 'currentInstanceId' | 'currentStatus' | 'deviceInfo' | 'deviceData' | 'ext';

/**
 * `connected` is missing because `serviceState` puts it first itself. `ext` is only offered as a
 * query, where `ask` shortens its answer.
 */
const rows: Question[] = ['extId', 'currentInstanceId', 'currentStatus', 'deviceInfo', 'deviceData'];
const questions: Question[] = [
  'currentInstanceId',
  'ext',
  'extId',
  'deviceInfo',
  'currentStatus',
  'deviceData',
  'connected',
];

export interface StateRow {
  key: string;
  text: string;
  /** The value is too long for its row, so it is shown in the log. */
  isRecord: boolean;
}

/**
 * Only undefined, null and the empty text become '--'; false and 0 are values and are dumped. An
 * array counts as a record, and null needs its own test because its `typeof` is 'object'.
 */
const rowOf = (key: string, value: unknown): StateRow => ({
  key,
  text: value === undefined || value === null || value === '' ? '--' : dump(value),
  isRecord: typeof value === 'object' && value !== null,
});

/** The present state of the host's service. */
export function serviceState(service: HostExtService | undefined = extService()): StateRow[] {
  // An explicit undefined also triggers the lookup, as a default value applies to it. Without a
  // service there is still one row to show, not an empty list.
  if (!service) return [rowOf('kwsExtService', '不可用')];
  try {
    // All or nothing: if one of these calls throws, the rows read before it are dropped and the
    // single error row is returned.
    return [
      rowOf('connected', service.connected()),
      rowOf('mqttConnected', isAccountOnline()),
      ...rows.map((name) => rowOf(name, service[name]())),
    ];
  } catch {
    return [rowOf('error', '获取状态失败')];
  }
}

/**
 * Without a service the whole chain yields undefined and does not throw, so the query still runs
 * to an answer.
 */
function ask(name: Question): unknown {
  const answer = extService()?.[name]();
  return name === 'ext' ? summaryOf(answer) : answer;
}

/** The names of the rows that contain more than fields and buttons. */
export const SERVICE_STATE = '状态';
export const SCAN = 'scanDevice() / stopScanDevice()';

/** The groups of calls to the host, through which the press is reached. */
export function hostGroups(history: CallHistory, values: DebugValues): DebugGroupRecord[] {
  const calls = connectionCalls(history, values);
  const quickQuery: DebugAction = {
    title: '快捷查询',
    badge: 'Service',
    note: '点击调用 kwsExtService 方法并查看返回值',
    buttons: questions.map((name) => ({
      text: `${name}()`,
      type: 'default',
      // The call is passed as a function, so it runs inside the history. The undefined stands for
      // the arguments, which a query has not.
      press: () => history.run(`kwsExtService.${name}()`, undefined, () => ask(name)),
    })),
  };
  const connection: DebugAction[] = [
    {
      title: SCAN,
      badge: 'Service',
      note: '扫描在线设备 / 停止扫描',
      buttons: [
        { text: '开始扫描', busyKey: 'scanDevice', press: calls.scan },
        { text: '停止扫描', type: 'default', press: calls.stopScan },
      ],
    },
    {
      title: 'connectExtSimple()',
      badge: 'Service',
      note: '通过 IP 或 ID 连接设备',
      fields: [
        { key: 'connectIp', label: 'ip:', placeholder: '例如: 192.168.1.100' },
        { key: 'connectId', label: 'id (可选):', placeholder: '设备 ID' },
      ],
      buttons: [{ text: '连接', busyKey: 'connectExtSimple', press: calls.connect }],
    },
    {
      title: 'reconnectDevice()',
      badge: 'Service',
      note: '重新连接指定设备（使用当前 instanceId）',
      fields: [{ key: 'reconnectInstanceId', label: 'instanceId:', placeholder: '留空使用当前 instanceId' }],
      buttons: [{ text: '重连', busyKey: 'reconnectDevice', press: calls.reconnect }],
    },
    {
      title: 'disconnectDevice() / closeConnect()',
      badge: 'Service',
      note: '断开设备连接',
      fields: [
        { key: 'disconnectIp', label: 'ip (disconnectDevice):', placeholder: '设备 IP' },
        {
          key: 'closeConnectInstanceId',
          label: 'instanceId (closeConnect):',
          placeholder: '留空使用当前 instanceId',
        },
      ],
      buttons: [
        { text: '按 IP 断开', type: 'danger', busyKey: 'disconnectDevice', press: calls.disconnect },
        { text: '按 instanceId 关闭', type: 'danger', press: calls.close },
      ],
    },
    {
      title: 'clearDevice()',
      badge: 'Service',
      note: '清除当前设备',
      buttons: [{ text: '清除设备', type: 'danger', press: calls.clear }],
    },
    {
      title: 'uploadDeviceLog()',
      badge: 'Mixed',
      note: '获取并上传设备日志',
      buttons: [{ text: '上传日志', busyKey: 'uploadDeviceLog', press: calls.uploadLog }],
    },
  ];
  // The first action has nothing but its title; its content has to come from whoever renders the
  // group.
  return [
    { title: '服务状态 (kwsExtService)', actions: [{ title: SERVICE_STATE }, quickQuery] },
    { title: '设备连接', actions: connection },
  ];
}
