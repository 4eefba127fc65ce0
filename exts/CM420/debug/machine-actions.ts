import { ref } from 'vue';
import type { DebugGroupRecord } from '@/ui/dev-kit/debug-action';
import type { Cm420Apis } from '../api/requests';
import { setCalibGateBypass } from '../calibration/calibration-state';
import type { VibrationType } from '../device/motion';
import type { GavroDebugPage } from './debug-page';
import * as options from './debug-values';

export function configGroup({ ext, history, values, make }: GavroDebugPage): DebugGroupRecord {
  const { action, percentRow, row, setConfig, tenfold } = make;
  const toggle = (key: options.GavroValue, label: string) => ({
    key,
    label,
    type: 'switch' as const,
    submit: () => setConfig(key, values[key]),
  });
  const blow = (name: keyof Cm420Apis, key: options.GavroValue) => () => {
    const speed = tenfold(key);
    return history.run(name, { speed }, () => ext.apis![name]!({ data: { speed } }));
  };
  const shine = () => {
    const [name, brightness] = [String(values.fillLightName), Number(values.fillLightBrightness)];
    return history.run('setFillLight', { name, brightness }, () => ext.setFillLight(name, brightness));
  };
  const cutoffs = (['3W', '10W', '20W', '40W'] as const).flatMap((power) => [
    percentRow(`laserEngravingCutoff${power}`, `雕刻 ${power}`),
    percentRow(`laserCuttingCutoff${power}`, `切割 ${power}`),
  ]);
  return {
    title: '设备设置 / 工作参数',
    actions: [
      action('getConfigs()', '读取设备配置（设置 + 工作参数）', [
        { name: 'getConfigs', run: () => ext.getConfigs() },
      ]),
      {
        title: 'flameSensitivity',
        note: '火焰报警灵敏度（PC 设备设置）',
        fields: [{ key: 'flameSensitivity', type: 'select', options: options.FLAME_SENSITIVITY_OPTIONS }],
        buttons: [
          { text: '执行', press: () => setConfig('flameSensitivity', Number(values.flameSensitivity)) },
        ],
      },
      {
        title: '开关项',
        note: '蜂鸣器 / 自动检测 / 镜片清洁提醒 / 倾斜即停',
        fields: [
          toggle('beepEnable', '蜂鸣器'),
          toggle('autoDectect', '自动检测'),
          toggle('laserCleanTipEnable', '镜片清洁提醒'),
          toggle('slantEnable', '倾斜即停'),
        ],
      },
      {
        title: '排烟风扇转速',
        note: '线条雕刻 / 位图填充雕刻 / 切割，输入 0-100%，下发值 ×10',
        fields: [
          percentRow('smokeFanEngraveSpeed', '线条雕刻'),
          percentRow('smokeFanBitmapSpeed', '位图/填充雕刻'),
          percentRow('smokeFanCuttingSpeed', '切割'),
        ],
      },
      {
        title: 'smokeFanTimeout',
        note: '加工后排烟时间（秒）',
        fields: [
          row('smokeFanTimeout', '排烟时间 (s)', () =>
            setConfig('smokeFanTimeout', Number(values.smokeFanTimeout)),
          ),
        ],
      },
      {
        title: '气泵速度',
        note: '雕刻 / 切割，输入 0-100%，下发值 ×10',
        fields: [
          percentRow('airPumpSpeedEngrave', '雕刻气泵'),
          percentRow('airPumpSpeedCutting', '切割气泵'),
        ],
      },
      {
        title: '实时外设控制',
        note: '不持久化：气泵 / 排烟风扇 / 补光灯',
        fields: [
          row('realTimeAirPumpSpeed', '实时气泵 (%)', blow('setAirPumpSpeed', 'realTimeAirPumpSpeed')),
          row('realTimeSmokeFanSpeed', '实时排烟 (%)', blow('setSmokeFanSpeed', 'realTimeSmokeFanSpeed')),
          { key: 'fillLightName', type: 'select', options: options.FILL_LIGHT_OPTIONS },
          row('fillLightBrightness', '补光灯亮度 (%)', shine),
        ],
      },
      {
        title: '激光功率下限',
        note: '3W/10W/20W/40W 雕刻与切割，输入 0-100%，下发值 ×10',
        fields: cutoffs,
      },
      action(
        'setConfigs(JSON)',
        '兜底入口：批量写入配置',
        [
          {
            name: 'setConfigs',
            args() {
              try {
                return JSON.parse(String(values.configsJson));
              } catch {
                return 'JSON 解析失败';
              }
            },
            run: (configs: Record<string, unknown>) => ext.setConfigs(configs),
          },
        ],
        { fields: [{ key: 'configsJson', type: 'textarea', rows: 8 }] },
      ),
    ],
  };
}

export function headGroup({ ext, history, values, make: { action, raw } }: GavroDebugPage): DebugGroupRecord {
  const isFanOn = ref(true);
  const isGateOpen = ref(false);
  const vibration = () => ({ type: values.vibrationType });
  function toggleGate() {
    isGateOpen.value = !isGateOpen.value;
    setCalibGateBypass(isGateOpen.value);
    const result = isGateOpen.value ? '已放行(调试期，拍照跳过标定校验)' : '已恢复标定门禁';
    history.show(`calibGateBypass ${isGateOpen.value}`, result);
  }
  return {
    title: '加工头 / 校准 / 运动',
    actions: [
      action(
        'getLaserHeadInfo()',
        '获取加工头信息（类型 / SN / 温度）',
        [{ name: 'getLaserHeadInfo', run: () => ext.getLaserHeadInfo() }],
        { buttons: [raw('加工头温度', 'getLaserHeadTem'), raw('NTC 温度', 'getNtcTemperature')] },
      ),
      action('setLaserHeadFan()', '加工头散热风扇开关', [
        {
          name: 'setLaserHeadFan',
          get text() {
            return isFanOn.value ? '关闭' : '开启';
          },
          args: () => ({ enable: !isFanOn.value }),
          async run({ enable }: { enable: boolean }) {
            await ext.setLaserHeadFan(enable);
            isFanOn.value = enable;
          },
        },
      ]),
      action('clearCleanTime() / clearTouchCleanTime()', '清零加工头 / 触摸清洁维护计时', [
        { name: 'clearCleanTime', text: '清洁计时清零', type: 'warning', run: () => ext.clearCleanTime() },
        {
          name: 'clearTouchCleanTime',
          text: '触摸计时清零',
          type: 'warning',
          run: () => ext.clearTouchCleanTime(),
        },
      ]),
      action('校准模式', '进入 / 退出校准模式 + 弱激光', [
        { name: 'openCalibrationMode', text: '进入校准', run: () => ext.openCalibrationMode() },
        {
          name: 'closeCalibrationMode',
          text: '退出校准',
          isStop: true,
          run: () => ext.closeCalibrationMode(),
        },
        { name: 'weakLaser(on)', text: '弱激光(开)', run: () => ext.weakLaser(true) },
        { name: 'weakLaser(off)', text: '弱激光(关)', isStop: true, run: () => ext.weakLaser(false) },
      ]),
      action('测距模式 / 精准测距', '单步：进入、退出、测一次；编排：在固定点完成移动、测距和厚度换算', [
        { name: 'startMeasureDistance', text: '进入测距', run: () => ext.startMeasureDistance() },
        { name: 'stopMeasureDistance', text: '退出测距', isStop: true, run: () => ext.stopMeasureDistance() },
        { name: 'doMeasureDistance', text: '执行测距', run: () => ext.doMeasureDistance() },
        { name: 'accurateMeasure', text: '精准测距(编排)', run: () => ext.accurateMeasure() },
      ]),
      {
        title: '标定门禁放行（调试期）',
        note: '开启后远近景拍照跳过“相机已标定”校验；不下发设备，刷新页面即恢复',
        buttons: [
          {
            get text() {
              return isGateOpen.value ? '已放行 · 点击恢复门禁' : '放行标定门禁';
            },
            get type() {
              return isGateOpen.value ? 'warning' : 'primary';
            },
            press: toggleGate,
          },
        ],
      },
      action(
        'gotoPosition(x, y, z)',
        '绝对移动加工头到坐标',
        [
          {
            name: 'gotoPosition',
            args: () => ({ x: Number(values.gotoX), y: Number(values.gotoy), z: Number(values.gotoz) }),
            run: (position: { x: number; y: number; z: number }) => ext.gotoPosition(position),
          },
        ],
        {
          fields: [
            { key: 'gotoX', label: 'X', type: 'number' },
            { key: 'gotoy', label: 'Y', type: 'number' },
            { key: 'gotoz', label: 'Z', type: 'number' },
          ],
        },
      ),
      action('homeLaserHead() / getLaserPosition()', '归零（ALL / Z）/ 获取当前位置', [
        { name: 'homeLaserHead', text: '归零(ALL)', run: () => ext.homeLaserHead('ALL') },
        { name: 'homeLaserHead(Z)', text: '归零(Z)', run: () => ext.homeLaserHead('Z') },
        { name: 'getLaserPosition', text: '获取位置', run: () => ext.getLaserPosition() },
      ]),
      action(
        '振动抑制 / 陀螺仪校准',
        '校准振动抑制（垂直/横向）/ 启动陀螺仪校准',
        [
          {
            name: 'startCalibrationVibration',
            text: '启动振动',
            args: vibration,
            run: ({ type }: { type: VibrationType }) => ext.startCalibrationVibration(type),
          },
          {
            name: 'stopCalibrationVibration',
            text: '停止振动',
            isStop: true,
            args: vibration,
            run: ({ type }: { type: VibrationType }) => ext.stopCalibrationVibration(type),
          },
          { name: 'startGyroCalibration', text: '陀螺仪校准', run: () => ext.startGyroCalibration() },
        ],
        { fields: [{ key: 'vibrationType', type: 'select', options: options.VIBRATION_TYPE_OPTIONS }] },
      ),
    ],
  };
}
