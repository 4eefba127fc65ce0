import { computed, onBeforeUnmount, ref, shallowRef, watch } from 'vue';
import { runDeviceChecks } from '@/ext-framework/core/checks/guard';
import { watchLateTaps } from '@/ui/foundation/late-taps';
import type { SabloMaxDevice } from '../../device/sablo-max-device';
import type { Light, Place } from '../calibration-record';
import { detectMarks } from '../detect-marks';
import { stopBehindPage } from '../warn-of-machine';
import { useCrosses } from './crosses';
import { loadPhoto } from './load-photo';
import { hasUv, type RedBluePage, redBluePages } from './red-blue-pages';
import { useMarks } from './use-marks';
import { isTestMode, type WizardButton } from './wizard-frame';

const WORKING = 'device.process.device_is_working';
/**
 * How far from its place a mark is looked for, in mm. It is less than for the native screens, as the user sees at once
 * whether the result is right.
 */
const REACH = 7;
const UV_SUBSTEPS = { red: 'uv', blue: 'blue' } as const;

/** The alignment of both lights on the page. With `looksTwice` each of them is looked for on a photo of its own. */
export function useRedBlueCalibration(
  ext: SabloMaxDevice,
  { looksTwice, close }: { looksTwice: boolean; close(): void },
) {
  const { redBlueCalibration: service, redBlueCalibrationV2: serviceV2, camera, config } = ext;
  const { engraving } = service;
  const pages = redBluePages(ext, looksTwice);
  const firstPage: RedBluePage = looksTwice ? 'engrave' : 'prepare';
  let hasLeft = false;
  const { isLeftOver, isBusy, hasProgram, work, textsOf } = useMarks(ext, {
    name: 'red blue calibration',
    engraving,
    movesHead: () => ['prepare', 'measure'].includes(page.value),
    hasLeft: () => hasLeft,
    begin: () => goTo(firstPage),
  });
  const page = ref<RedBluePage>(isLeftOver ? 'engrave' : firstPage);
  const isMeasuring = computed(() => Boolean(ext.deviceInfo.autoFocusLoading));
  const imageUrl = shallowRef('');
  const isOverlapped = ref<boolean | null>(null);
  // By now there is a button in the place of "cancel" that sends the marks again. A late tap on "cancel" must not hit it.
  const taps = watchLateTaps();
  watch(hasProgram, taps.renew, { flush: 'sync' });
  // In the same way, a button that moves the head has taken the place of "calibrate".
  taps.renew();

  async function findMarks(lights: readonly Light[]) {
    if (looksTwice) {
      const [light] = lights as [Light];
      return { [light]: await serviceV2.autoAlign(UV_SUBSTEPS[light]) };
    }
    const sought = lights.map((light) => ({
      ...config.markDetection,
      near: config.BASE_POSITIONS[light],
      reach: REACH,
    }));
    const found = await detectMarks(ext, sought);
    return Object.fromEntries(lights.map((light, at) => [light, found[at] as Place]));
  }

  const newCrosses = () => useCrosses(ext, { lights: pages[page.value].lights ?? [], findMarks });
  const crosses = shallowRef(newCrosses());
  /** The offsets from the first photo, while the second one is being looked at. */
  let firstOffsets: ReturnType<typeof newCrosses>['offsets']['value'] | undefined;

  function goTo(next: RedBluePage) {
    if (next === firstPage) engraving.forget();
    page.value = next;
    if (pages[next].lights) crosses.value = newCrosses();
  }

  async function photograph(isBlue = false) {
    if (isBlue) await serviceV2.takeBluePassThroughPhoto();
    else await service.takePhoto();
    const address = await loadPhoto(ext, ext.snResourcePath.calibImgPath);
    URL.revokeObjectURL(imageUrl.value);
    imageUrl.value = address;
  }

  async function isReady() {
    if (ext.isInProcessing) ext.message.info(WORKING);
    return runDeviceChecks(ext, ['isWorking', 'zAxisAbnormality', 'focus']);
  }

  async function toggleEngraving() {
    if (hasProgram.value) return service.cancelEngraving();
    if (taps.isLate()) return;
    if (ext.isInProcessing) return ext.message.info(WORKING);
    // Otherwise the marks would be shifted by an older result.
    if (looksTwice) await service.resetToReady();
    await service.startEngraving(looksTwice ? config.lightCalibrationV2Txt?.() : undefined);
  }

  async function store() {
    if (!(await isReady())) return;
    const { redX, redY, blueX, blueY } = crosses.value.offsets.value;
    const { redX: uvX, redY: uvY } = firstOffsets ?? { redX, redY };
    await service.setLaserOffset({ redX: uvX, redY: uvY, blueX, blueY });
    ext.updateDeviceInfo({ autoFocusSuccess: false, isMesureCalibrate: true });
    goTo(hasUv(ext) ? 'measure' : 'compare');
  }

  async function finish() {
    await service.finishCalibration();
    goTo('done');
  }

  /** Gives the result up, also on the machine. */
  async function startAgain(forgetsHeight: boolean) {
    await service.startAgain(forgetsHeight);
    ext.message.info('t7k_cleared_please_recalibrate');
    isOverlapped.value = null;
    goTo(firstPage);
  }

  const next: Record<RedBluePage, () => Promise<unknown> | unknown> = {
    prepare: async () => {
      if (taps.isLate() || !(await isReady())) return;
      await service.resetToReady();
      goTo('engrave');
    },
    engrave: async () => {
      await photograph();
      goTo('align');
    },
    align: async () => {
      if (!looksTwice) return store();
      const { offsets } = crosses.value;
      await photograph(true);
      firstOffsets = { ...offsets.value };
      goTo('alignBlue');
    },
    alignBlue: store,
    measure: () => goTo('compare'),
    compare: () => (isOverlapped.value ? finish() : goTo('adjust1')),
    adjust1: () => goTo('adjust2'),
    adjust2: () => goTo('adjust3'),
    adjust3: finish,
    done: close,
  };

  const back: Partial<Record<RedBluePage, () => unknown>> = {
    engrave: looksTwice ? undefined : () => engraving.abandon().then(() => goTo('prepare')),
    align: () => goTo(firstPage),
    alignBlue: () => {
      serviceV2.clearWalkBorderCache();
      goTo('align');
    },
    measure: () => startAgain(false),
    compare: () => startAgain(hasUv(ext)),
    adjust1: () => {
      isOverlapped.value = null;
      goTo('compare');
    },
    adjust2: () => goTo('adjust1'),
    adjust3: () => goTo('adjust2'),
  };

  const isUnaligned = () => !crosses.value.isAligned.value || crosses.value.isSearching.value;
  /** True while the user still has to do something on the page. */
  const waitsFor: Partial<Record<RedBluePage, () => boolean>> = {
    engrave: () => engraving.state.value !== 'finished',
    align: isUnaligned,
    alignBlue: isUnaligned,
    measure: () => !ext.deviceInfo.autoFocusSuccess,
    compare: () => isOverlapped.value === null,
  };

  const buttons = computed((): WizardButton[] => {
    const goBack = back[page.value];
    return [
      ...(goBack
        ? [
            {
              text: 'device.common.previous_step',
              isDisabled: isBusy.value || isMeasuring.value,
              press: () => work(async () => goBack()),
            },
          ]
        : []),
      {
        text: page.value === 'done' ? 'device.common.confirm' : 'device.common.next_step',
        isPrimary: true,
        isLoading: isBusy.value,
        isDisabled: !isTestMode() && Boolean(waitsFor[page.value]?.()),
        testid: 'red-blue-next',
        press: () => work(async () => next[page.value]()),
      },
    ];
  });

  /** Ends whatever the machine does for this wizard. */
  async function leave() {
    if (hasLeft) return;
    hasLeft = true;
    ext.updateDeviceInfo({ isMesureCalibrate: false });
    if (page.value === 'done' || !ext.connected) return;
    await stopBehindPage(
      ext,
      () => service.abandon(),
      () => hasProgram.value,
    );
  }
  onBeforeUnmount(() => {
    URL.revokeObjectURL(imageUrl.value);
    void leave();
  });

  return {
    ...{ page, pages, buttons, crosses, imageUrl, isBusy, isMeasuring, isOverlapped, engraving, hasProgram },
    textsOf,
    leave,
    /** A second tap sends the stop again, as the first request may have got lost. */
    toggleEngraving: () =>
      isBusy.value && hasProgram.value
        ? service.cancelEngraving().catch(() => undefined)
        : work(toggleEngraving),
    takePhoto: () =>
      work(async () => {
        await photograph(page.value === 'alignBlue');
        crosses.value.reset();
      }),
    measure: () => work(() => camera.zCalibration()),
  };
}
