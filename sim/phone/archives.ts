/*
 * Packs files of the computer into zip and tar archives and unpacks archives into the phone's
 * files. Packing starts from paths, which become members with a name and a source file, and these
 * go to one of the writers. Unpacking hands each file to PhoneFiles under the target folder.
 * Archives are held in memory as a whole.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { basename, join, relative } from 'node:path';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import { unzip, zip } from 'fflate';
import type { PhoneFiles } from './files';

/** A file of the computer and its name inside of an archive. */
export interface Member {
  name: string;
  file: string;
}

/**
 * Lists plain files at any depth, named relative to the folder. Empty folders leave no trace. For
 * a path that is a file, readdir fails with ENOTDIR, which members relies on.
 */
export async function folderMembers(folder: string): Promise<Member[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  return entries
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .map((file) => ({ name: relative(folder, file), file }));
}

/** Files under their own names, folders with all they hold. */
export async function members(paths: readonly string[]): Promise<Member[]> {
  const lists = paths.map(async (path) => {
    const inside = await folderMembers(path).catch((error) => {
      if (error.code === 'ENOTDIR') return undefined;
      throw error;
    });
    // A plain file keeps its last name. A folder's own name stays in front: /a/pics with x/1.png
    // inside gives pics/x/1.png.
    if (!inside) return [{ name: basename(path), file: path }];
    return inside.map(({ name, file }) => ({ name: join(basename(path), name), file }));
  });
  return (await Promise.all(lists)).flat();
}

export async function writeZip(list: readonly Member[], target: string): Promise<void> {
  // Names are keys of one object, so of two members with the same name the later one is kept.
  const contents = await Promise.all(list.map(async ({ name, file }) => [name, await readFile(file)]));
  await writeFile(target, await promisify(zip)(Object.fromEntries(contents)));
}

/** Unpacks into a folder of the phone; a member named "../x" stays on the phone as well. */
export async function extractZip(archive: string, files: PhoneFiles, folder: string): Promise<void> {
  const contents = await promisify(unzip)(await readFile(archive));
  for (const [name, content] of Object.entries(contents)) {
    // Names ending in a slash stand for folders and have no content to write.
    if (!name.endsWith('/')) await files.write(`${folder}/${name}`, content);
  }
}

const BLOCK = 512;

export async function writeTar(list: readonly Member[], target: string): Promise<void> {
  const blocks: Buffer[] = [];
  for (const { name, file } of list) {
    const content = await readFile(file);
    // Fills the content up to a full block: 700 bytes get 324 zeros, 512 bytes get none.
    blocks.push(tarHeader(name, content.length), content, Buffer.alloc(-content.length & (BLOCK - 1)));
  }
  // Two blocks of zeros mark the end of a tar archive.
  await writeFile(target, Buffer.concat([...blocks, Buffer.alloc(2 * BLOCK)]));
}

function tarHeader(name: string, size: number): Buffer {
  // Pads but does not cut, so a value has to fit its width; 11 digits hold sizes below 8 GiB. A
  // size of 700 becomes 00000001274.
  const octal = (value: number, width: number) => value.toString(8).padStart(width, '0');
  const header = Buffer.alloc(BLOCK);
  // write stops at 100 bytes and returns how many it wrote, so fewer than the name has means that
  // it did not fit. Bytes count, not characters.
  if (header.write(name, 0, 100) < Buffer.byteLength(name))
    throw new Error(`${name} is too long for a tar file`);
  header.write(
    `${octal(0o644, 7)}\0${octal(0, 7)}\0${octal(0, 7)}\0${octal(size, 11)}\0${octal(0, 11)}\0`,
    100,
  );
  // The checksum is computed with its own eight bytes as spaces, so they are filled before the
  // sum. The 0 behind them, at 156, marks a plain file.
  header.write('        0', 148);
  header.write('ustar\x0000', 257);
  const sum = header.reduce((total, byte) => total + byte, 0);
  // Six digits, a NUL and a space replace the eight spaces exactly and leave the type byte alone.
  header.write(`${octal(sum, 6)}\0 `, 148);
  return header;
}

/** Unpacks the plain files of a gzipped tar archive into a folder of the phone. */
export async function extractTarGz(archive: string, files: PhoneFiles, folder: string): Promise<void> {
  const tar = (await promisify(gunzip)(await readFile(archive))) as Buffer;
  const text = (start: number, length: number) => tar.toString('utf8', start, start + length).split('\0')[0]!;
  // Ends at a header that starts with a zero byte, as the closing blocks do, or when no full block
  // is left.
  for (let at = 0; at + BLOCK <= tar.length && tar[at]; ) {
    const size = Number.parseInt(text(at + 124, 12), 8);
    // Long paths are split over two fields: prefix a/b and name c give a/b/c.
    const prefix = text(at + 345, 155);
    const name = text(at, 100);
    const start = at + BLOCK;
    // Plain files have the type 0 or, in older archives, a zero byte. Other entries are skipped,
    // but their content is still stepped over.
    const isFile = [0, 0x30].includes(tar[at + 156]!);
    if (isFile) {
      await files.write(`${folder}/${prefix ? `${prefix}/` : ''}${name}`, tar.subarray(start, start + size));
    }
    // Content takes up whole blocks: 700 bytes move on by 1024, an empty file by nothing beyond
    // its header.
    at = start + Math.ceil(size / BLOCK) * BLOCK;
  }
}
