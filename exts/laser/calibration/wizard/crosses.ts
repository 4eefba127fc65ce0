import { computed, reactive, ref } from 'vue';
import type { SabloMaxDevice } from '../../device/sablo-max-device';
import type { Light, Place } from '../calibration-record';

type FoundMarks = Partial<Record<Light, Place>>;

interface CrossesOptions {
  lights: readonly Light[];
  /** Has the phone look for the marks on the photo. */
  findMarks(lights: readonly Light[]): Promise<FoundMarks>;
}

const copy = ({ x, y }: Place): Place => ({ x, y });
const toTenThousandths = (value: number) => Number(value.toFixed(4)) + 0;

/** The crosses that the user lays over the marks. Stored is how far each is from where it should be. */
export function useCrosses(ext: SabloMaxDevice, { lights, findMarks }: CrossesOptions) {
  const { BASE_POSITIONS } = ext.config;
  const { laserOffsetRed, laserOffsetBlue } = ext.deviceInfo;
  const known = (offset?: Place) => copy(offset ?? { x: 0, y: 0 });
  const lightPositions = reactive({ red: copy(BASE_POSITIONS.red), blue: copy(BASE_POSITIONS.blue) });
  const offsetPositions = reactive({ red: known(laserOffsetRed), blue: known(laserOffsetBlue) });
  const isAligned = ref(false);
  const isSearching = ref(false);

  const offsetOf = (light: Light): Place => ({
    x: BASE_POSITIONS[light].x - lightPositions[light].x,
    y: BASE_POSITIONS[light].y - lightPositions[light].y,
  });

  /** The crosses that the user has moved since the search has begun: his places are newer than the found ones. */
  const moved = new Set<Light>();

  function moveCross(light: Light, place: Place) {
    moved.add(light);
    lightPositions[light] = copy(place);
  }

  function release(light: Light) {
    offsetPositions[light] = offsetOf(light);
    ext.logInfo(`imageScale: ${light}校准偏移值：`, offsetPositions[light]);
    isAligned.value = true;
  }

  /** On a new photo, the crosses begin at their usual places. The offsets stay until a cross is moved. */
  function reset() {
    for (const light of lights) lightPositions[light] = copy(BASE_POSITIONS[light]);
  }

  async function search() {
    if (isSearching.value) return;
    isSearching.value = true;
    moved.clear();
    const busy = ext.message.loading('t7k_currently_auto_recognizing');
    try {
      const found = await findMarks(lights);
      const others = lights.filter((light) => !moved.has(light));
      if (!others.length) return;
      for (const light of others) {
        moveCross(light, found[light]!);
        const { x, y } = offsetOf(light);
        offsetPositions[light] = { x: toTenThousandths(x), y: toTenThousandths(y) };
      }
      isAligned.value = true;
      ext.message.success('t7k_automatic_reassembly_success');
    } catch (error) {
      ext.logError('[handleAutoAlign] 自动重合失败:', error);
      ext.message.error('t7k_manually_drag_adjust');
    } finally {
      isSearching.value = false;
      busy.close();
    }
  }

  const offsets = computed(() => ({
    redX: offsetPositions.red.x,
    redY: offsetPositions.red.y,
    blueX: offsetPositions.blue.x,
    blueY: offsetPositions.blue.y,
  }));

  return { lights, lightPositions, offsets, isAligned, isSearching, moveCross, release, reset, search };
}

export type Crosses = ReturnType<typeof useCrosses>;
