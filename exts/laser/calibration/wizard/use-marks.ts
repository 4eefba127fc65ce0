import { computed, ref, watch } from 'vue';
import { NOT_STOPPED } from '@/ext-framework/core/messages/native-warning';
import type { SabloMaxDevice } from '../../device/sablo-max-device';
import type { Engraving } from '../engraving';
import { failureText } from './failure-text';
import { bedTexts } from './may-open-bed';

const FAILED = 'device.lr320.red_blue_text.operation_failed';

interface MarksOptions {
  /** For the log. */
  name: string;
  engraving: Engraving;
  /** Besides its marks, the wizard may also run a frame. */
  isFraming?(): boolean;
  /** On this page the user clears the bed, and then the head moves down to it. */
  movesHead?(): boolean;
  hasLeft(): boolean;
  /** Shows the first page. */
  begin(): void;
}

/** What all wizards have in common that engrave marks. */
export function useMarks(
  ext: SabloMaxDevice,
  { name, engraving, isFraming = () => false, movesHead = () => false, hasLeft, begin }: MarksOptions,
) {
  engraving.forget();
  engraving.takeUp();
  const isBusy = ref(false);
  const hasProgram = computed(() => engraving.state.value === 'armed');
  /** Marks of an earlier calibration could not be stopped: the wizard opens with the button for that. */
  const isLeftOver = engraving.isUnderWay;

  let isBegun = !isLeftOver;
  watch(engraving.state, (state) => {
    if (engraving.isUnderWay) return;
    if (!isBegun) {
      isBegun = true;
      engraving.forget();
      begin();
    } else if (state === 'finished') ext.message.success('calibration_file_engraved');
  });

  /** Runs one step at a time. After a failure the page stays. */
  async function work(act: () => Promise<unknown>, failure = FAILED) {
    if (isBusy.value) return;
    isBusy.value = true;
    try {
      await act();
    } catch (error) {
      ext.logError(`${name}:`, error);
      const goesOn = hasProgram.value || isFraming();
      // A user who has left has ended the step himself.
      if (!hasLeft()) ext.message.warning(goesOn ? NOT_STOPPED : await failureText(ext, failure));
    } finally {
      isBusy.value = false;
    }
  }

  const textsOf = (texts: readonly string[]) =>
    isBusy.value && movesHead()
      ? ['device.task.working']
      : bedTexts(ext, texts, isBusy.value || engraving.isUnderWay || isFraming());

  return { isLeftOver, isBusy, hasProgram, work, textsOf };
}
