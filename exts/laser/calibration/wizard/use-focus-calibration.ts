import { computed, onBeforeUnmount, reactive, ref, watch } from 'vue';
import { NOT_STOPPED } from '@/ext-framework/core/messages/native-warning';
import { watchLateTaps } from '@/ui/foundation/late-taps';
import { clampNumber } from '@/ui/input/numbers';
import type { SabloMaxDevice } from '../../device/sablo-max-device';
import type { FocusMaterial } from '../focus-calibration';
import { stopBehindPage } from '../warn-of-machine';
import {
  focusPages,
  LINE_STEP,
  lineField,
  type NumberField,
  powerField,
  type ThicknessName,
  thicknessFields,
} from './focus-pages';
import { useMarks } from './use-marks';
import { isTestMode, type WizardButton } from './wizard-frame';

const PLATE: FocusMaterial = { power: 10, platformThickness: 17.2, thickness: 0.2 };
const BED: FocusMaterial = { power: 10, platformThickness: 0, thickness: 0 };

/** The search for the sharpest height, page by page. */
export function useFocusCalibration(ext: SabloMaxDevice, close: () => void) {
  const { focusCalibration: service, config } = ext;
  const { engraving } = service;
  const pages = focusPages(config);
  const fields = thicknessFields(config);
  const isFraming = computed(() => service.isFraming);
  let hasLeft = false;
  const { isLeftOver, isBusy, hasProgram, work, textsOf } = useMarks(ext, {
    name: 'focus calibration',
    engraving,
    isFraming: () => isFraming.value,
    movesHead: () => ['RESET', 'PREPARATIONS'].includes(page.value.step),
    hasLeft: () => hasLeft,
    begin: () => {
      index.value = 0;
    },
  });
  const index = ref(isLeftOver ? pages.findIndex(({ step }) => step === 'CARVING') : 0);
  const page = computed(() => pages[index.value]!);
  const material = reactive({ ...(config.needPfThickness ? PLATE : BED) });
  const selectedNumber = ref<number | null>(null);
  const hasReset = ref(false);
  const isHomed = computed(
    () => hasReset.value && !ext.deviceInfo.zResetLoading && !ext.deviceInfo.zResetFail,
  );

  const home = () =>
    work(async () => {
      hasReset.value = await service.reset();
    });

  // By now there is a button in the place of "stop" that starts the machine. A late tap on "stop" must not hit it.
  const taps = watchLateTaps();
  watch([isFraming, hasProgram], taps.renew, { flush: 'sync' });

  /** The user has tapped "stop" before the answer to the start, or to his first tap, has arrived. */
  let isStoppedAhead = false;
  async function stopFrame() {
    isStoppedAhead = true;
    await service.walkBorder().catch(() => hasLeft || ext.message.warning(NOT_STOPPED));
  }

  /** When the user tapped "stop", an opened lid or the machine's button already held the frame. Later it would go on. */
  async function endHeldFrame() {
    if (!ext.delivery.frames.isHeld) return;
    await ext.frame.abandon().catch(() => hasLeft || ext.message.warning(NOT_STOPPED));
  }

  async function frame() {
    if (!isFraming.value && taps.isLate()) return endHeldFrame();
    if (isFraming.value && isBusy.value) return stopFrame();
    isStoppedAhead = false;
    await work(async () => {
      if (ext.md?.blockWalkBorder()) return;
      await service.walkBorder().catch((error) => isStoppedAhead || Promise.reject(error));
    });
  }

  const toggleEngraving = () =>
    work(async () => {
      if (hasProgram.value) return service.cancel();
      if (isFraming.value) await service.walkBorder();
      else if (ext.isInProcessing) return ext.message.info('device.process.device_is_working');
      // If the user has left, the marks would wait on the machine for its button.
      if (hasLeft) return;
      const { power, platformThickness, thickness } = material;
      await service.uploadFocusGcode(power, platformThickness, thickness);
    }, 'device.process.gcode_upload_fail');

  /** A second tap sends the stop again, as the first request may have got lost. */
  async function engrave() {
    if (!hasProgram.value && taps.isLate()) return;
    await (isBusy.value && hasProgram.value ? service.cancel().catch(() => undefined) : toggleEngraving());
  }

  const leaving: Partial<Record<(typeof pages)[number]['step'], () => Promise<unknown>>> = {
    PREPARATIONS: () => service.focusMoveZ(material.platformThickness + material.thickness),
    // Fails if the machine has not stored the value.
    SELECT_CALIBRATION_VALUE: () => service.saveZCompensate(selectedNumber.value!),
  };

  async function next() {
    if (page.value.step === 'COMPLETE') return close();
    await work(async () => {
      await leaving[page.value.step]?.();
      index.value++;
    });
  }

  const waitsFor: Partial<Record<(typeof pages)[number]['step'], () => boolean>> = {
    PREPARATIONS: () => !material.thickness,
    CARVING: () => engraving.state.value !== 'finished',
    SELECT_CALIBRATION_VALUE: () => selectedNumber.value === null,
  };

  const buttons = computed((): WizardButton[] => [
    {
      text: page.value.next,
      isPrimary: true,
      isLoading: isBusy.value,
      isDisabled: !isTestMode() && (!isHomed.value || Boolean(waitsFor[page.value.step]?.())),
      testid: 'focus-next',
      press: next,
    },
  ]);

  const complain = (text: string) =>
    ext.showMessage({ key: 'input-error', contentI18nKey: text, type: 'warning' });
  const isOutside = (value: number, { min, max }: NumberField) => !(value >= min && value <= max);

  /** For material on the bed, a thickness that is too large becomes the largest one. */
  function enterThickness(name: ThicknessName, value: number) {
    const field = fields[name]!;
    if (!config.needPfThickness) material[name] = clampNumber(value, field);
    else if (isOutside(value, field)) complain('t7k_please_enter_correct');
    else material[name] = value;
  }

  function enterPower(value: number) {
    material.power = clampNumber(value, powerField);
  }

  function enterLine(value: number) {
    if (isOutside(value, lineField)) complain('t7k_please_enter_correct');
    else if (value % LINE_STEP !== 0) complain('t7k_5_4_5');
    else selectedNumber.value = value;
  }

  onBeforeUnmount(() => {
    hasLeft = true;
    if (!ext.connected) return;
    const end = async () => {
      if (isFraming.value) await service.walkBorder();
      await service.abandon();
    };
    void stopBehindPage(ext, end, () => hasProgram.value || isFraming.value);
  });

  return {
    ...{ pages, index, page, fields, material, selectedNumber, buttons },
    ...{ isBusy, isFraming, isHomed, hasProgram, engraving, textsOf },
    ...{ home, frame, engrave, enterThickness, enterPower, enterLine },
  };
}
