import type { WorkArea } from '../../contract/definition';
import type { ProcessMode } from '../../contract/processing';
import type { DeviceExtBase } from '../base/device-ext-base';
import { checkAreaCollision } from './area-collision';
import { askUser } from './ask-user';
import type { CheckRule } from './check-chain';

/** What the checks of a job need of a model beyond the base. */
export type JobCheckExt = DeviceExtBase & {
  /** The job may leave the work area. */
  readonly isIgnoreBoundary?: boolean;
  /** The position of the rotary attachment that the user has set on the canvas. */
  readonly centralAxis?: {
    readonly centralAxisPosition?: number | { readonly startX?: number; readonly startY?: number };
  };
  readonly curve?: { readonly curveData?: { readonly densityPoints?: readonly unknown[] } };
};

const tell = (key: string) => (ext: DeviceExtBase) => {
  ext.showMessage({ key, contentI18nKey: key, type: 'info' });
};

const hasNoElements: CheckRule<JobCheckExt> = {
  check: ({ dataParser }) => !dataParser?.elementsTotal,
  handler: tell('device.process.no_elements'),
};

/** The checks of a job. */
export const preProcessChecks = {
  elementCount: hasNoElements,
  emptyElement: hasNoElements,

  boundary: {
    check: (ext) => !ext.isIgnoreBoundary && checkAreaCollision({ ext, current: jobArea(ext) }),
    handler: tell('device.process.element_out_zoom'),
  },

  /** For a clamped piece the perimeter must be known. */
  rotateMultiple: {
    check({ processingMode, isRoller, dataSource }) {
      if (processingMode !== 'LASER_CYLINDER' || isRoller) return false;
      return (dataSource?.currentDeviceData.data.LASER_CYLINDER?.perimeter ?? null) === null;
    },
    handler: tell('device.process.catch_data_empty'),
  },

  focalLen: {
    check: ({ dataParser }) => (dataParser?.source.params.focalLen ?? null) === null,
    handler: tell('device.process.focal_length_is_empty'),
  },

  curveModel: {
    check: ({ curve }) => !curve?.curveData?.densityPoints?.length,
    handler: tell('device.measure.curve_process_mode_data_tip'),
  },

  /** A user who wants to set the parameters first ends the action here. "Cancel" goes on with the defaults. */
  paramsHasSet: {
    async check(ext) {
      const { tips, data } = ext.checkDefaultElement();
      if (!tips) return;
      const answer = await askUser(ext, {
        title: 'device.modal.tip',
        message: tips,
        args: { cutPressure: data },
        confirm: 'device.process.before_process_default_data_tips_confirm',
        cancel: 'device.process.before_process_default_data_tips_cancel',
        cancelActs: true,
      });
      if (answer !== 'cancel') throw new Error('cancel default data tips.');
    },
  },

  overScan: {
    async check(ext) {
      if (!ext.checkOverDict()) return;
      const answer = await askUser(ext, {
        message: 'device.process.edge_collision_prompt',
        confirm: 'device.process.edge_collision_prompt_confirm',
        cancel: 'device.common.cancel',
      });
      if (answer !== 'confirm') throw new Error('cancel edge collision prompt.');
    },
  },

  forceUpdate: {
    check: ({ appContext, checkFirmwareUpdateResult }) =>
      Boolean(appContext.info().connected && checkFirmwareUpdateResult.forceUpdate),
    handler({ appContext }) {
      appContext.dialog.warning({
        title: 'device.modal.tip',
        content: 'device.firmware.force_update_tips',
        positiveText: 'device.common.confirm',
        width: 320,
      });
    },
  },
} satisfies Record<string, CheckRule<JobCheckExt>>;

/** The area for the current job. With a rotary attachment, it begins where the user has placed the attachment. */
function jobArea(ext: JobCheckExt): WorkArea {
  const { dataParser, isRoller, centralAxis } = ext;
  const mode = (dataParser?.processMode as ProcessMode | undefined) ?? ext.processingMode;
  const area = { ...ext.getCurrentArea(mode).current };
  if (mode === 'LASER_CYLINDER') {
    const axis = isRoller ? centralAxis?.centralAxisPosition : {};
    if (typeof axis === 'number') area.startX = axis;
    else if (axis) Object.assign(area, { startX: axis.startX ?? 0, startY: axis.startY ?? 0 });
  }
  return area;
}
