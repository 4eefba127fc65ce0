/*
 * Answers the app's calls about accessories: it lists the boards, passes commands on, and starts a
 * firmware burn whose progress goes out through tell while the request itself is already answered.
 */
import { command, type MachineCalls } from '../request';

const FIRMWARE_FILE = 2;
const PROGRESS_MS = 500;

/** The printer talks to its accessories itself, and reports the progress of their updates. */
export function accessoryPlatform(tell: (path: string, info: object) => void): MachineCalls {
  return {
    'GET /platform/accessories/list': ({ accessories }) => accessories.boards,
    'POST /platform/accessories/control': command(({ accessories }, { params, data }) => ({
      result: accessories.ask(Number(params.id), String(data.command)),
    })),
    'POST /platform/accessories/upgrade': command(async ({ accessories }, { params, data }) => {
      // Awaited first, so that a burn that is refused fails the request before a timer exists.
      await accessories.burn(data.filename, FIRMWARE_FILE);
      // Each tick reports before it looks at isBurning, so one more report follows the end of the
      // burn, and then the timer stops. Progress is a fraction: 30 of 120 gives 0.25.
      const timer = setInterval(() => {
        const { curr_progress, total_progress } = accessories.progress;
        const info = { dev_id: Number(params.id), progress: curr_progress / total_progress };
        tell('project/accessory/upgrade-progress', { info });
        if (!accessories.isBurning) clearInterval(timer);
      }, PROGRESS_MS);
      return {};
    }),
  };
}
