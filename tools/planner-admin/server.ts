/*
 * Answers GET and DELETE for the tables under /api/ with JSON, and other paths with the page built
 * by Vite. Before listening it reads the database once and builds the page. Requests then work on
 * that one object in memory, and a deletion writes the whole object back.
 */
import { mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { dirname, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import sirv from 'sirv';
import { build } from 'vite';
import { type Table, tables } from './tables';

// Keeps the planner's database in one file, and shows the page that looks into it.

const PORT = 5190;
const FILE = '.data/planner.json';
/**
 * Absolute, because Vite resolves a relative outDir against root, which is this folder and not the
 * working directory.
 */
const PAGE = resolve('.data/planner-page');

type Database = Record<Table, { id: string | number; [field: string]: unknown }[]>;

const SAMPLES: Database = {
  plans: [
    { id: 1, summary: '整理工作台', status: 'IN-PROCESS', startDate: 1_766_000_000_000, icon: '🧰' },
    { id: 2, summary: '刻一块门牌', status: 'NEEDS-ACTION', startDate: 1_766_100_000_000, icon: '🪧' },
  ],
  focus_records: [{ id: 1, duration: 25, type: 1, status: 'completed' }],
  plan_records: [{ id: 1, status: 'COMPLETED', taskId: 1, note: '完成' }],
  tags: [{ id: 1, name: '工坊', icon: '🔧', createdDate: 1_765_000_000_000 }],
};

async function readDatabase(): Promise<Database> {
  const text = await readFile(FILE, 'utf8').catch((error) => {
    if (error.code === 'ENOENT') return undefined;
    throw error;
  });
  // Without a file the samples stay in memory; the file first appears after a successful deletion.
  return text === undefined ? SAMPLES : JSON.parse(text);
}

const database = await readDatabase();

async function remove(table: Table, id: string) {
  // The id from the URL is text while a stored one may be a number, so '1' has to match 1.
  const kept = database[table].filter((record) => String(record.id) !== id);
  if (kept.length === database[table].length) return { success: false, error: '记录不存在' };
  database[table] = kept;
  await mkdir(dirname(FILE), { recursive: true });
  // On a full disk the old file stays whole.
  await writeFile(`${FILE}.next`, JSON.stringify(database));
  await rename(`${FILE}.next`, FILE);
  return { success: true };
}

async function answer({ method, url = '', headers }: IncomingMessage, response: ServerResponse) {
  const send = (status: number, body: unknown) =>
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
  // Refuses pages of other sites, which can reach this address, too.
  if (headers.origin && headers.origin !== `http://${headers.host}`) return send(403, { success: false });
  // /api/tags/7 gives 'tags' and '7', and /api/tags leaves the id undefined. A path that does not
  // match leaves both undefined and ends in the 404 below.
  const [, name, id] = url.match(/^\/api\/(\w+)(?:\/([^/]+))?$/) ?? [];
  // Looking the name up in the list narrows it to a Table, so no other key reaches the database.
  const table = tables.find((known) => known === name);
  if (!table) return send(404, { success: false, error: '未知的表' });
  if (method === 'GET' && !id) return send(200, database[table]);
  if (method === 'DELETE' && id) return send(200, await remove(table, decodeURIComponent(id)));
  return send(405, { success: false, error: '不支持的操作' });
}

const folder = fileURLToPath(new URL('.', import.meta.url));
await build({
  root: folder,
  configFile: false,
  build: { outDir: PAGE, emptyOutDir: true },
  logLevel: 'warn',
});
/**
 * Has to follow the build, since sirv lists the folder's files when it is created.
 */
const servePage = sirv(PAGE);

createServer((request, response) => {
  if (!request.url?.startsWith('/api/')) return servePage(request, response);
  // Catches what a request throws, such as a malformed percent sequence in the id or a failed
  // write, so that the server keeps running.
  answer(request, response).catch((error) => {
    console.error(error);
    response.writeHead(500).end('{}');
  });
}).listen(PORT, '127.0.0.1', () => console.log(`The planner's records: http://127.0.0.1:${PORT}`));
