/*
 * Keeps the page's projects in three lists: saved projects, drafts and the automatic copy. A call
 * takes its arguments as one array, and ends in a method of one of these lists. The automatic copy
 * uses a fixed id, so saving, finding and deleting it need none from the page.
 */
import { readFile } from 'node:fs/promises';
import { ProjectList } from '../project-list';
import type { NativeService, PhoneContext } from '../service';

/** The automatic copy of the open project is stored in a list of its own, which only has this entry. */
const OPEN_PROJECT = 'open';

export function projectMethods(phone: PhoneContext): NativeService {
  const projects = new ProjectList(phone, 'projects');
  const drafts = new ProjectList(phone, 'drafts');
  const autoSaved = new ProjectList(phone, 'auto-saved');

  return {
    getAllVyxFile: () => projects.all,
    getVyxFileInfo: ([id]: [unknown]) => projects.find(id) ?? null,
    // The shot arrives between the first value and the others, so the values are joined again in
    // their order before saving.
    saveVYX: ([id, file, value, shot, ...values]: [unknown, string, unknown, string, ...unknown[]]) =>
      projects.save(id, file, shot, [value, ...values]),
    importVYX: ([file, id]: [string, unknown]) => projects.save(id, file, ''),
    updateVYXShot: ([id, shot]: [unknown, string]) => projects.updateShot(id, shot),
    // A copy of "a" made at 1700000000000 gets the id "a (1700000000000)"; the time tells repeated
    // copies apart.
    copyVYX: ([id]: [unknown]) => projects.copy(id, `${id} (${Date.now()})`),
    // The old entry is deleted only after the copy exists. If copying yields undefined, the answer
    // is false and nothing is deleted.
    renameVYX: async ([id, newId]: [unknown, string]) =>
      (await projects.copy(id, newId)) !== undefined && projects.delete(id),
    deleteVYX: ([id]: [unknown]) => projects.delete(id),

    getAllTempVyxFile: () => drafts.all,
    saveTempVYX: ([id, file, value, shot, ...values]: [unknown, string, unknown, string, ...unknown[]]) =>
      drafts.save(id, file, shot, [value, ...values]),
    deleteTempVYX: ([id]: [unknown]) => drafts.delete(id),
    deleteAllTempVyxFile: async () => {
      // The loop runs over a copy of the list, as deleting while iterating could skip entries.
      for (const { id } of [...drafts.all]) await drafts.delete(id);
      return true;
    },

    autoSave2Tmp: ([file, ...values]: [string, ...unknown[]]) =>
      autoSaved.save(OPEN_PROJECT, file, '', values),
    getTmpProjectInfo: () => autoSaved.find(OPEN_PROJECT) ?? null,
    getTmpProjectPath: () => autoSaved.find(OPEN_PROJECT)?.path ?? '',
    readTmpProject: () => {
      const project = autoSaved.find(OPEN_PROJECT);
      return project ? readFile(phone.files.onDisk(project.path), 'utf8') : null;
    },
    deleteTmp: () => autoSaved.delete(OPEN_PROJECT),
  };
}
