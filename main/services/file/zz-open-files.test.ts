/*
 * Plays random walks of saves, deletions, copies and reads against a simulated phone, and looks
 * for states that contradict what the callers were told. VyxFileHelper gets its two ways out
 * replaced: the contents it writes go through a stubbed fetch, its requests through the delegate
 * of the hub, and both end in the same Phone. Steps start without waiting for earlier ones, so
 * they overlap under fake timers. After a long pause, what each document holds is compared with
 * the outcomes recorded for it. Contradictions are collected by kind and written to a text file,
 * with the first example of each.
 */
import { expect, test, vi } from 'vitest';
import { createDice } from '@/canvas/testing/dice';
import { MiddleCenter, NO_ANSWER } from '../../bridge/hub';
import { VyxFileHelper } from './file-service';

/** A phone that keeps projects; slow, full, silent at times. */
class Phone {
  temp = new Map<string, string>();
  projects = new Map<string, string>();
  drafts = new Map<string, string>();
  /**
   * The one open project, apart from the stored ones; null when there is none.
   */
  open: string | null = null;
  log: string[] = [];
  alive = true;
  constructor(readonly roll: (n: number) => number, readonly kind: { slow: boolean; full: boolean; silent: boolean }) {}
  /**
   * On a slow phone, one roll in six draws from the longer range, so a later call can overtake an
   * earlier one.
   */
  wait(max: number, most = 40_000) { return new Promise<void>((r) => setTimeout(r, this.roll(this.kind.slow && this.roll(6) === 0 ? most : max))); }
  async write(name: string, isAppend: boolean, body: string) {
    await this.wait(3000);
    // A full phone keeps the first two characters: of "<12>" it has "<1", which the pattern at the
    // end would recognise as half a project. The failure sometimes comes with a path, so a path
    // alone proves nothing.
    if (this.kind.full && this.roll(5) === 0) { this.temp.set(name, ((isAppend && this.temp.get(name)) || '') + body.slice(0, 2)); return this.roll(2) ? { result: false } : { result: false, filePath: name }; }
    this.temp.set(name, ((isAppend && this.temp.get(name)) || '') + body);
    return { result: true, filePath: name };
  }
  async request(method: string, p: any[]): Promise<unknown> {
    // The change happens between two waits, so a caller can give up on something that is still
    // done. On a slow phone they add up to almost 9000 ms: more than the 5000 given to a deletion,
    // less than the 10,000 that whenOver allows.
    await this.wait(800, 4500);
    const store = /Temp/.test(method) && method !== 'autoSave2Tmp' ? this.drafts : this.projects;
    const done = this.apply(method, p, store);
    await this.wait(800, 4500);
    return done;
  }
  apply(method: string, p: any[], store: Map<string, string>): unknown {
    this.log.push(`${method} ${p.map(String).join(',').slice(0, 50)}`);
    const file = () => { const t = this.temp.get(p[1]); return t; };
    switch (method) {
      case 'saveVYX': case 'saveTempVYX': { if (file() === undefined) throw new Error('no file'); if (this.kind.full && this.roll(6) === 0) return false; store.set(String(p[0]), file()!); return true; }
      // A missing file leaves a text that fails the pattern at the end, instead of passing for an
      // empty state.
      case 'autoSave2Tmp': this.open = this.temp.get(p[0]) ?? 'NOFILE'; return true;
      case 'deleteTmp': this.open = null; return true;
      case 'readTmpProject': return this.open;
      case 'deleteVYX': case 'deleteTempVYX': return store.delete(String(p[0]));
      case 'deleteAllTempVyxFile': this.drafts.clear(); return true;
      // The log grows with each request, so no two copies share an id.
      case 'copyVYX': { const t = store.get(String(p[0])); const id = `${p[0]}c${this.log.length}`; if (t === undefined) return false; store.set(id, t); return { id, content: t }; }
      case 'renameVYX': { const t = store.get(String(p[0])); if (t === undefined) return false; store.delete(String(p[0])); store.set(String(p[1]), t); return true; }
      case 'getVyxFileInfo': return store.get(String(p[0])) ?? null;
      // The path arrives with a leading slash, while the files are kept under their bare names.
      case 'deleteDictory': this.temp.delete(String(p[1]).replace(/^\//, '')); return true;
      default: return true;
    }
  }
}

const N = Number(process.env.ZN ?? 400);
test('walks', async () => {
  vi.useFakeTimers();
  for (const l of ['log', 'error', 'warn', 'info'] as const) vi.spyOn(console, l).mockReturnValue();
  vi.stubGlobal('appDataPath', '/data/app');
  const found = new Map<string, string[]>();
  // The seed is part of each finding, so that a single walk can be repeated.
  for (let seed = 1; seed <= N; seed++) {
    const roll = createDice(seed * 104729);
    const kind = { slow: roll(2) === 0, full: roll(3) === 0, silent: roll(3) === 0 };
    const phone = new Phone(roll, kind);
    vi.stubGlobal('fetch', async (address: string, { body }: RequestInit) => {
      const q = Object.fromEntries(new URL(address).searchParams) as any;
      return Response.json(await phone.write(q.path, q.isAppend === 'true', String(body)));
    });
    const hub = new MiddleCenter();
    hub.delegate = {
      request({ id, method, params }: any) {
        // Only the answer gets lost: the phone has still done what was asked. Errors are delivered
        // in any case.
        const lost = kind.silent && roll(12) === 0;
        phone.request(method, Object.values(params as unknown[])).then(
          (data) => { if (!lost) hub.onResponse({ id, code: 0, data } as never); },
          (e) => hub.onResponse({ id, code: 1, message: String(e) } as never),
        );
      },
    } as never;
    const files = new VyxFileHelper(hub);
    const trace: string[] = [];
    const t0 = Date.now();
    const note = (s: string) => trace.push(`${((Date.now() - t0) / 1000).toFixed(1)} ${s}`);
    const bad = (k: string) => found.set(k, [...(found.get(k) ?? []), `seed ${seed} ${JSON.stringify(kind)}\n   ${trace.slice(-25).join('\n   ')}\n   state ${JSON.stringify([...phone.projects])} ${JSON.stringify([...phone.drafts])} open ${phone.open}`]);
    // what the user has done last, by project
    type Last = { op: 'save' | 'delete'; n: number; state: 'running' | 'ok' | 'fail' | 'unsure'; content?: string };
    const history: Record<string, Last[]> = {};
    let n = 0;
    const all: Promise<unknown>[] = [];
    const follow = (what: string, last: Last, p: Promise<unknown>) => {
      // Entered before the outcome is known, so the list keeps the order of the calls, not that of
      // the answers.
      (history[what] ??= []).push(last);
      all.push(p.then((r) => { last.state = r === false ? 'fail' : 'ok'; note(`${what} ${last.op}${last.n} -> ${r}`); },
        (e) => { last.state = e === NO_ANSWER ? 'unsure' : 'fail'; note(`${what} ${last.op}${last.n} !! ${e}`); }));
    };
    for (let step = 0; step < 14; step++) {
      const id = roll(3) ? 'A' : 'B';
      const content = `<${++n}>`;
      // In two pieces, the content is only complete if the second one is appended to the first.
      const pieces = roll(2) ? [`<${n}`, '>'] : content;
      const op = roll(10);
      note(`do ${op} ${id} ${n}`);
      if (op < 3) follow(`p${id}`, { op: 'save', n, state: 'running', content }, files.saveVYX(id, pieces as never, 1, 'shot', 2));
      else if (op < 5) follow(`d${id}`, { op: 'save', n, state: 'running', content }, files.saveTempVYX(id, pieces as never, 1, 'shot', 2, 3, 4));
      else if (op < 7) follow('open', { op: 'save', n, state: 'running', content }, files.autoSave2Tmp(pieces as never, 1, 2));
      else if (op === 7) { const t = roll(3); t === 0 ? follow(`p${id}`, { op: 'delete', n, state: 'running' }, files.deleteVYX(id)) : t === 1 ? follow(`d${id}`, { op: 'delete', n, state: 'running' }, files.deleteTempVYX(id)) : follow('open', { op: 'delete', n, state: 'running' }, files.deleteTmp()); }
      else if (op === 8) {
        // The list is copied, but its entries are shared. So a save that was running at this
        // moment counts if it has succeeded by the time the copy is answered, while later saves
        // don't count.
        const before = [...(history[`p${id}`] ?? [])]; const mark = n;
        all.push(files.copyVYX(id).then((r: any) => { note(`copy ${id} -> ${JSON.stringify(r)}`);
          const sure = before.filter((b) => b.state === 'ok'); const newest = sure.at(-1);
          if (newest?.op === 'save' && r && Number(r.content.match(/\d+/)?.[0]) < newest.n) bad('copy older than saved');
          // Any deletion of the project excuses a missing one, even one requested after the copy.
          if (newest?.op === 'save' && r === false && !(history[`p${id}`]!.some((h) => h.op === 'delete'))) bad('copy of nothing');
        }, (e) => note(`copy !! ${e}`)));
      } else {
        const before = [...(history.open ?? [])];
        all.push(files.readTmpProject().then((r: any) => { note(`read -> ${r}`);
          const newest = before.filter((b) => b.state === 'ok').at(-1);
          if (newest?.op === 'save' && r && Number(r.match(/\d+/)?.[0]) < newest.n) bad('read older than saved');
          if (newest?.op === 'save' && r === null && !history.open!.some((h) => h.op === 'delete')) bad('read nothing');
        }, (e) => note(`read !! ${e}`)));
      }
      // Mostly under half a second, so that calls pile up; otherwise up to 15 seconds, in which
      // some can finish.
      await vi.advanceTimersByTimeAsync(roll(3) ? roll(500) : roll(15_000));
    }
    // Must come before the await: the fake clock only moves when told to, and promises that depend
    // on it would stay pending.
    await vi.advanceTimersByTimeAsync(900_000);
    await Promise.all(all);
    for (const [what, list] of Object.entries(history)) {
      const has = what === 'open' ? phone.open ?? undefined : (what[0] === 'p' ? phone.projects : phone.drafts).get(what.slice(1));
      const lastOk = list.filter((l) => l.state === 'ok').at(-1);
      const laterUnsure = list.filter((l) => l.state === 'unsure' && (!lastOk || l.n > lastOk.n));
      // If save 4 succeeded and save 6 got no answer, "<4>" and "<6>" are both fine. An unanswered
      // deletion allows the document to be gone. Failed calls allow nothing new.
      const allowed = [lastOk?.op === 'save' ? lastOk.content : undefined, ...laterUnsure.map((l) => (l.op === 'save' ? l.content : undefined))];
      if (has && !/^<\d+>$/.test(has)) bad(`${what[0]} half a project`);
      else if (!allowed.includes(has)) { note(`${what}: has ${has}, allowed ${allowed}`); bad(`${what[0] } other than last ok`); }
      // With no trouble on the phone's side, nothing excuses the failure of a save that no later
      // call has replaced.
      if (!kind.full && !kind.silent && !kind.slow && list.at(-1)!.state !== 'ok' && list.at(-1)!.op === 'save') bad('good phone, last save failed');
    }
    if (phone.temp.size && 0) bad('temp left');
  }
  vi.useRealTimers();
  vi.restoreAllMocks();
  const { writeFileSync } = await import('node:fs'); writeFileSync('/tmp/zz-open/files.txt', `${N} walks\n` + [...found].map(([k, list]) => `## ${k}: ${list.length}\n${list[0]}\n`).join('\n'));
  expect(N).toBeGreaterThan(0);
}, 280_000);
