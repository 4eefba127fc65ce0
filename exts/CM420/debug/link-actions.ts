import type { DebugGroupRecord } from '@/ui/dev-kit/debug-action';
import { connectionCalls } from '../../cloud-reports/debug/connection-calls';
import type { GavroDebugPage } from './debug-page';
import * as options from './debug-values';

export function connectionGroup({
  ext,
  history,
  values,
  make: { action },
}: GavroDebugPage): DebugGroupRecord {
  // The same field names the machine for both calls.
  const calls = connectionCalls(history, values, 'reconnectInstanceId');
  const connect = () =>
    String(values.connectIp ?? '').trim() ? calls.connect() : history.refuse('connectExtSimple', '请输入 IP');
  return {
    title: '设备连接',
    actions: [
      action('initDeviceInfo()', '重新拉取并初始化设备信息（MQTT/LAN 自动识别）', [
        { name: 'initDeviceInfo', run: () => ext.initDeviceInfo() },
      ]),
      {
        title: 'scanDevice() / stopScanDevice()',
        note: '扫描局域网在线设备',
        buttons: [
          { text: '开始扫描', press: calls.scan },
          { text: '停止扫描', press: calls.stopScan },
        ],
      },
      {
        title: 'connectExtSimple(ip) 手动连接',
        note: '通过 IP 直连设备（绕过列表）',
        fields: [
          { key: 'connectIp', label: 'IP *:', placeholder: '例如: 192.168.1.100' },
          { key: 'connectId', label: 'id (可选):', placeholder: '设备 ID' },
        ],
        buttons: [{ text: '连接', busyKey: 'connectExtSimple', press: connect }],
      },
      {
        title: 'reconnectDevice()',
        note: '重新连接当前设备',
        fields: [
          { key: 'reconnectInstanceId', label: 'instanceId:', placeholder: '留空使用当前 instanceId' },
        ],
        buttons: [{ text: '重连', busyKey: 'reconnectDevice', press: calls.reconnect }],
      },
      {
        title: 'disconnectDevice() / closeConnect()',
        note: '断开设备连接',
        fields: [{ key: 'disconnectIp', label: 'ip (disconnectDevice):', placeholder: '设备 IP' }],
        buttons: [
          { text: '断开', type: 'danger', busyKey: 'disconnectDevice', press: calls.disconnect },
          { text: '关闭连接', type: 'danger', press: calls.close },
        ],
      },
      {
        title: 'clearDevice() / uploadDeviceLog()',
        note: '清除当前设备 / 上传日志（T7k 服务层）',
        buttons: [
          { text: '清除设备', type: 'danger', press: calls.clear },
          { text: '上传日志', busyKey: 'uploadDeviceLog', press: calls.uploadLog },
        ],
      },
    ],
  };
}

export function infoGroup({ ext, values, make: { action } }: GavroDebugPage): DebugGroupRecord {
  const chosen = (key: options.GavroValue) => () => ({ [key]: values[key] });
  return {
    title: '基础信息 / 名称 / 语言',
    actions: [
      action(
        'setDeviceName()',
        '设置设备名称',
        [
          {
            name: 'setDeviceName',
            args() {
              const name = String(values.deviceName).trim();
              return name ? { name } : '名称不能为空';
            },
            run: ({ name }: { name: string }) => ext.setDeviceName(name),
          },
        ],
        { fields: [{ key: 'deviceName', placeholder: '设备名称' }] },
      ),
      action(
        'setLanguage()',
        '设置设备屏幕语言',
        [
          {
            name: 'setLanguage',
            args: chosen('language'),
            run: ({ language }: { language: string }) => ext.setLanguage(language),
          },
        ],
        { fields: [{ key: 'language', type: 'select', options: options.LANGUAGE_OPTIONS }] },
      ),
      action(
        'setTemperatureUnit()',
        '设置温度单位',
        [
          {
            name: 'setTemperatureUnit',
            args: chosen('temperatureUnit'),
            run: ({ temperatureUnit }: { temperatureUnit: string }) =>
              ext.setTemperatureUnit(temperatureUnit),
          },
        ],
        { fields: [{ key: 'temperatureUnit', type: 'select', options: options.TEMP_UNIT_OPTIONS }] },
      ),
      action('getWorkingInfo()', '获取工作统计（时长 / 次数）', [
        { name: 'getWorkingInfo', run: () => ext.getWorkingInfo() },
      ]),
    ],
  };
}
