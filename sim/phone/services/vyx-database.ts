/*
 * Keeps a stored list of events, which the page can extend by one, read as a whole or empty.
 */
import type { NativeService, PhoneContext } from '../service';

/** Usage events that still have to be sent. */
export function vyxDatabase(phone: PhoneContext): NativeService {
  const store = phone.store<unknown[]>('sensor-events', []);
  return {
    getAllSensorEventInfo: () => store.data,
    // The params are a record here, not a positional list.
    insertSensorEventInfo: ({ info }: { info: unknown }) => store.change((all) => all.push(info)) > 0,
    deleteAllSensorEventInfo: () => {
      store.change((all) => all.splice(0));
      return true;
    },
  };
}
