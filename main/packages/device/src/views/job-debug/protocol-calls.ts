/*
 * Lists, as plain data, the extension calls that a debugging view can offer, grouped into titled
 * sections. Nothing is called here: an entry only carries a method name, fixed arguments and hints
 * about availability and running state. The busy tests read loading flags, either from the device
 * info or from the extension itself. Since methods are named by strings, the compiler doesn't
 * notice when one is renamed in the extension.
 */
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import { borderTxt } from './debug-programs';

export interface ProtocolCall {
  /**
   * Not unique across sections: "走边框" and "拍照" each occur in two of them, so the text alone can't
   * serve as a key for the whole list.
   */
  text: string;
  /** The name of a method of the extension. */
  method: string;
  /**
   * Positional, in the order in which the method takes them. Entries made with the helper below
   * always have a list, which is empty for a method without arguments.
   */
  args?: unknown[];
  /** Not available while the device can only be reached through the cloud. */
  isLocal?: boolean;
  /** Shown after the text while the call is running. */
  busyText?: string;
  /**
   * The extension may be undefined, so an implementation that reads it must cope with that.
   */
  isBusy?(info: LaserInfo, ext: object | undefined): boolean;
}

export interface ProtocolSection {
  title: string;
  /**
   * Applies to the whole section. The calls inside don't repeat it, as the framing section shows,
   * so both levels have to be looked at to tell whether a call is available.
   */
  isLocal?: boolean;
  calls: ProtocolCall[];
}

/**
 * Covers the common case only. An entry that needs a busy text, a busy test or the local flag
 * spreads the result into a larger object.
 */
const call = (text: string, method: string, ...args: unknown[]): ProtocolCall => ({ text, method, args });

const framingSection: ProtocolSection = {
  title: '走边框',
  isLocal: true,
  calls: [call('走边框', 'startWalkBorder', borderTxt), call('停止走边框', 'stopWalkBorder')],
};

/**
 * The entries and their arguments are built once, when the module loads. The object for
 * focusUploadGcode is therefore the same one at each use, and must not be changed by whoever
 * receives it.
 */
export const protocolSections: ProtocolSection[] = [
  framingSection,
  {
    title: '对焦',
    calls: [
      {
        ...call('自动对焦', 'autoFocus', false),
        busyText: '(对焦中...)',
        // The comparison with true turns a flag that has not been reported into false instead of
        // undefined.
        isBusy: ({ autoFocusLoading }) => autoFocusLoading === true,
      },
      {
        ...call('手动对焦', 'handFocus', 3, false),
        busyText: '(对焦中...)',
        // Manual focusing has its flag on the extension, not in the device info, so the first
        // parameter is ignored.
        isBusy: (_, ext) => isHandFocusing(ext),
      },
    ],
  },
  {
    title: '焦点偏移校准（focus*）',
    calls: [
      call('复位', 'focusReset'),
      call('对焦移动 Z(3mm)', 'focusMoveZ', 3),
      call('走边框', 'focusWalkBorder'),
      call('保存 Z 补偿(序号5)', 'focusSaveZCompensate', 5),
      call('上传校准 GCode', 'focusUploadGcode', { power: 10, platformThickness: 17.2, thickness: 0.2 }),
      call('取消', 'focusCancel'),
    ],
  },
  {
    title: '一致性校准（consistency*，LR390）',
    calls: [
      call('Z 复位', 'consistencyZReset'),
      call('拍照', 'consistencyCapture'),
      call('跑算法', 'consistencyRunAlgo'),
      call('已对齐(上云)', 'consistencySyncToCloud'),
      call('未对齐(丢弃)', 'consistencyDiscardTmp'),
    ],
  },
  { title: '拍照对位', isLocal: true, calls: [call('拍照', 'setBackGroundImg', 500, false)] },
  {
    title: '设备设置',
    calls: [
      call('前补光亮度（20）', 'setFillLightBrightFront', 20),
      call('后补光亮度（20）', 'setFillLightBrightBack', 20),
      call('补光灯亮度（20，单灯）', 'setFillLight', 20),
      call('开盖即停(false)', 'setGapOpenStop', false),
      call('排烟延时（20）', 'setPurifierTimeout', 20),
      call('蜂鸣器(开)', 'setBeepEnable', true),
      call('蜂鸣器(关)', 'setBeepEnable', false),
      call('移动即停(开)', 'setMoveStop', true),
      call('移动即停(关)', 'setMoveStop', false),
      call('红光预热(开)', 'setEnablePreheat', true),
      call('红光预热(关)', 'setEnablePreheat', false),
      { ...call('查询 USB 钥匙锁', 'getMachineLock'), isLocal: true },
      call('火焰报警(开)', 'setFlameAlarm', true),
      call('火焰报警(关)', 'setFlameAlarm', false),
      call('灵敏度(低)', 'setFlameSensitivity', 0),
      call('灵敏度(高)', 'setFlameSensitivity', 2),
      {
        ...call('Z 轴复位', 'reset'),
        isLocal: true,
        busyText: '(复位中...)',
        isBusy: ({ zResetLoading }) => zResetLoading === true,
      },
    ],
  },
  {
    title: '配件',
    calls: [
      call('查询净化器信息', 'getPurifierInfo'),
      call('净化器档位(关)', 'setPurifierGear', 0),
      call('净化器档位(2)', 'setPurifierGear', 2),
      call('净化器档位(自动)', 'setPurifierGear', 5),
      call('解除净化器配对', 'deletePurifier'),
      call('净化器排烟时长(30s)', 'setPurifierTimeout', 30),
      call('搜索配件(开扫描)', 'searchAccessory'),
      call('停止搜索', 'stopSearchAccessory'),
    ],
  },
];

/** The extension stores this flag as an observable text. */
function isHandFocusing(ext: object | undefined): boolean {
  // The empty object stands in for a missing extension, which then counts as not focusing.
  const { handFocusLoadingRef: loading } = (ext ?? {}) as { handFocusLoadingRef?: unknown };
  // Accepts an observable as well as a bare flag, and a text as well as a boolean. { value: 'true'
  // } gives "true" and so true; a missing flag becomes "undefined" and so false. Testing the value
  // for truthiness would be wrong, because the text "false" is truthy.
  return String((loading as { value?: unknown } | undefined)?.value ?? loading) === 'true';
}
