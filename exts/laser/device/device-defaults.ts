/*
 * Builds the record that stands for a machine's state before its first answer: no connection, no
 * job, zeros and empty lists. Two conveyor settings first pass through the converters of the
 * model's definition, so that they have the machine's form from the start. The whole record is
 * made anew at every call, so nested objects such as the laser offsets are not shared between
 * machines.
 */
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import type { SabloMaxDevice } from './sablo-max-device';

/** The values of a machine that has not told anything yet. */
export function defaultDeviceInfo({ id, config }: Pick<SabloMaxDevice, 'id' | 'config'>): LaserInfo {
  const toDevice = (setting: string, value: number) => {
    // The first entry of a setting's pair is a function or an empty record. With the empty record,
    // or without a pair at all, the result is `undefined`, not the plain number: 100 is then
    // dropped instead of being stored in a form that nobody has confirmed.
    const convert = config.calibration[setting]?.[0];
    return typeof convert === 'function' ? convert(value) : undefined;
  };
  return {
    originCalibrationModalVisible: false,
    shouldUpdate: false,
    hasUpdate: false,
    processingPercent: 0,
    showManualMeasure: false,
    showInkModel: false,
    currentProcessLayer: 0,
    layerOrder: [],
    showScan: false,
    enableHandleMultiPoint: false,
    laserHeadNotDetected: false,
    showCylinderPreview: false,
    localConnected: false,
    cloudConnected: false,
    deviceId: '',
    deviceCode: id,
    extId: id,
    name: '',
    // If it counted as idle, a cancel before its first connection would not be meant for the job that is found then.
    currentStatus: undefined,
    // Machines tell one number for each laser.
    power: [],
    cameraLoading: false,
    fillLight: 0,
    lastProcessingTime: 0,
    autoFocusLoading: false,
    autoFocusSuccess: false,
    globalOffsetZ: 0,
    fillLightBrightFront: 0,
    fillLightBrightBack: 0,
    zResetLoading: false,
    zResetFail: false,
    focusPower: 0,
    safePower: 0,
    flameLevelHLSelect: 0,
    flameAlarm: false,
    snCode: '',
    secondOffsetFlag: undefined,
    ConveyorURate: toDevice('ConveyorURate', 100),
    ConveyorAngleCompensate: toDevice('ConveyorAngleCompensate', 0),
    delayTimeData: { blue: { laserOffJumpSpeed: 3000 } },
    workFileStatus: { backup: false, videoBaseImage: null, processingImage: null },
    gapCheck: false,
    gapClose: false,
    ip: '',
    zMoveSpeed: 0,
    focusShow: false,
    configWifiShow: false,
    workingMode: '',
    beepEnable: false,
    purifierTimeout: 0,
    previewData: null,
    connectIdentity: '',
    zPositionSecondCompensate: 0,
    laserOffsetRed: { x: 0, y: 0 },
    laserOffsetBlue: { x: 0, y: 0 },
    isMesureCalibrate: false,
    fmUpdateStatus: { step: 'changeLog', progress: 0, error: '' },
  };
}
