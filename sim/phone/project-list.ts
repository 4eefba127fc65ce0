/*
 * Keeps a list of projects in a JSON store and copies of their files in a folder of the list's
 * name. Saving copies the files before it changes the list, so a failed copy leaves the list as it
 * was. Deleting takes the entry out first, so a failed removal leaves a stray file, not an entry
 * without one. Ids are compared as text: 7 and '7' are one project.
 */
import { copyFile } from 'node:fs/promises';
import type { JsonStore } from './json-store';
import type { PhoneContext } from './service';

export interface Project {
  id: string;
  path: string;
  shotPath: string;
  updatedAt: number;
  /** Further values from the page, which are kept unchanged. */
  values: unknown[];
}

/** The phone's saved projects: each a project file and its picture in the list's folder. */
export class ProjectList {
  private readonly store: JsonStore<Project[]>;

  constructor(
    private readonly phone: PhoneContext,
    private readonly name: string,
  ) {
    this.store = phone.store(name, []);
  }

  get all(): readonly Project[] {
    return this.store.data;
  }

  find(id: unknown): Project | undefined {
    return this.all.find((project) => project.id === String(id));
  }

  /**
   * An empty `shot` is allowed: nothing is copied and `shotPath` stays empty.
   */
  async save(id: unknown, file: string, shot: string, values: unknown[] = []): Promise<Project> {
    const project = {
      id: String(id),
      path: await this.keep(file, id, 'vyx'),
      shotPath: shot && (await this.keep(shot, id, 'png')),
      updatedAt: Date.now(),
      values,
    };
    const known = this.find(id);
    // A known project is changed in place and keeps its position in the list.
    this.store.change((all) => (known ? Object.assign(known, project) : all.push(project)));
    return project;
  }

  async updateShot(id: unknown, shot: string): Promise<boolean> {
    const project = this.find(id);
    if (!project) return false;
    const shotPath = await this.keep(shot, id, 'png');
    this.store.change(() => Object.assign(project, { shotPath, updatedAt: Date.now() }));
    return true;
  }

  async copy(id: unknown, newId: string): Promise<Project | undefined> {
    const project = this.find(id);
    // Both entries then hold the same `values` array, so it has to be replaced, not altered.
    return project && this.save(newId, project.path, project.shotPath, project.values);
  }

  async delete(id: unknown): Promise<boolean> {
    const project = this.find(id);
    if (!project) return false;
    this.store.change((all) => all.splice(all.indexOf(project), 1));
    await this.phone.files.remove(project.path);
    if (project.shotPath) await this.phone.files.remove(project.shotPath);
    return true;
  }

  private async keep(source: string, id: unknown, type: string): Promise<string> {
    const { files } = this.phone;
    // Encoding keeps the id within one file name: `a/b` becomes `a%2Fb`, not a folder.
    const path = files.fullPath(`${this.name}/${encodeURIComponent(String(id))}.${type}`);
    await copyFile(files.onDisk(source), await files.target(path));
    return path;
  }
}
