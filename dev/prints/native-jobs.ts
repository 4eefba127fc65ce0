import { garmentDesign, type PrintDesign, plateDesign } from '@/sim/machines/print-designs';
import { designAt, writeJob } from '../gavro/design';
import { type PhoneLine, writeFile } from '../phone-line';

type Start = (phone: PhoneLine) => Promise<void>;

/** Makes the design the phone's open project, and has the machine's job made of it. */
async function prepare(phone: PhoneLine, design: PrintDesign): Promise<void> {
  await writeFile('vyxFile.vyx', JSON.stringify(design));
  const vyxPath = '/AppData/vyxFile.vyx';
  await phone.call('pm/generateGcodeFromVyx', { vyxPath, canvasId: design.canvasId, isWalkBorder: false });
}

const printFilm: Start = async (phone) => {
  await prepare(phone, garmentDesign({ frameWidth: 356, frameHeight: 460, whiteInkLayer: 'fill' }));
  await phone.call('pv/startRipProcessForKws');
  await phone.call('pm/startProcess');
};

const printPlate: Start = async (phone) => {
  await prepare(phone, plateDesign('UV_PRINT', { frameWidth: 330, frameHeight: 420, whiteInkLayer: 'fill' }));
  // The native screens ask whether a head that doesn't print shall be put to sleep first.
  const params = { headProtectAction: 'skip' };
  const { code, msg } = await phone.call<{ code: number; msg: string }>('pm/startTask', { params });
  if (code !== 0) throw new Error(msg);
};

const burn: Start = async (phone) => {
  await phone.call('lr310/initOrigin');
  await writeJob(designAt({ x: 57, y: 57 }, false), false);
  for (const url of ['lr310/checkUpload', 'lr310/uploadGcode']) {
    const job = { gcodePath: '/AppData/task/gcode.txt', taskId: `star-${Date.now()}`, autoStart: true };
    const answer = await phone.call<{ success: boolean; code?: string; failedKey?: string }>(url, job);
    if (!answer.success) throw new Error(answer.code ?? answer.failedKey ?? 'The machine took no job.');
  }
};

/** How the native screens start a job, by the machine's model. */
export const nativeJobs: Readonly<Record<string, Start>> = {
  PV210: printFilm,
  PV230: printFilm,
  PV220: printPlate,
  LR310: burn,
  LR350: burn,
};
