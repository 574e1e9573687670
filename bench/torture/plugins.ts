import { existsSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { buildZip } from '#main/lib/system/test/archives.ts';
import { delay } from '#shared/async/abort.ts';
import type { Actor, ActorDeps } from './actor.ts';
import { Ledger } from './ledger.ts';
import type { StoredData } from './stored-data.ts';

const kits = ['kit-a', 'kit-b', 'kit-c'];
const skillCount = 20;
const longestChange = 30_000;

/** Installs, updates and removes plugins. Every file of a package names its version. */
export class Plugins implements Actor {
  readonly #deps: ActorDeps;
  readonly #installed = new Ledger();
  #directory = '';
  #version = 0;
  #work: Promise<void> = Promise.resolve();

  constructor(deps: ActorDeps) {
    this.#deps = deps;
  }

  begin = (): Promise<void> => this.#change('kit-a');

  /** Waits for the call before, whose check would otherwise meet a change that is half done. */
  use(signal: AbortSignal): Promise<void> {
    this.#work = Promise.allSettled([this.#work]).then(() => this.#changeUntil(signal));
    return this.#work;
  }

  async #changeUntil(signal: AbortSignal): Promise<void> {
    await this.#verify();
    while (!signal.aborted) {
      await this.#change(this.#deps.random.pick(kits));
      await delay(this.#deps.random.between(20, 1000));
    }
  }

  async isDone(): Promise<boolean> {
    await this.#verify();
    return true;
  }

  /** What a crash has cut off is put right at the next start, so `use` checks the rest. */
  check({ files }: StoredData): void {
    const parent = '/plugins-custom/';
    const installed = files.find((file) => file.includes(parent));
    if (installed) this.#directory = installed.slice(0, installed.indexOf(parent) + parent.length);
  }

  describe(): string {
    return `${this.#version} plugin versions`;
  }

  async #change(name: string): Promise<void> {
    const { plugins } = this.#deps.device.rpc;
    const before = this.#installed.items.filter((item) => item.startsWith(name));
    if (before.length > 0 && this.#deps.random.next() < 0.3) {
      await this.#installed.replace(before, [], () =>
        plugins.uninstall.mutate({ folderName: name }),
      );
      return;
    }
    const version = String(++this.#version);
    const skills = Array.from({ length: skillCount }, (_, index) => [
      `${name}/skills/skill-${index}/SKILL.md`,
      `---\nname: skill-${index}\ndescription: Version ${version}\n---\n`,
    ]);
    const zip = await buildZip({
      [`${name}/.claude-plugin/plugin.json`]: JSON.stringify({ name, version: '1.0.0' }),
      ...Object.fromEntries(skills),
    });
    await this.#installed.replace(before, [`${name} ${version}`], () =>
      plugins.importZip.mutate({ zipBase64: zip.toString('base64'), replace: true }),
    );
  }

  /** Reads the directory itself, so that it also finds what was left half installed. */
  async #verify(): Promise<void> {
    await this.#deps.device.rpc.plugins.listInstalledUnified.query();
    if (!existsSync(this.#directory)) return;
    // When the browser has crashed, the application still finishes a change, though nobody hears of it.
    const deadline = Date.now() + longestChange;
    while (this.#isChanging() && Date.now() < deadline) await delay(50);
    const names = readdirSync(this.#directory).filter((name) => name !== '.plugins-state.json');
    this.#installed.settle(
      'Plugins',
      names.map((name) => `${name} ${readVersions(path.join(this.#directory, name, 'skills'))}`),
    );
  }

  #isChanging(): boolean {
    const { temporary } = this.#deps.device;
    const instances = readdirSync(temporary).filter((name) => name.startsWith('instance-'));
    const unpacked = instances.flatMap((name) => readdirSync(path.join(temporary, name)));
    return (
      unpacked.some((name) => name.startsWith('plugin-')) ||
      readdirSync(this.#directory).some((name) => /^\.(?:new|old)-/.test(name))
    );
  }
}

function readVersions(skills: string): string {
  const versions = readdirSync(skills).map((name) => {
    const text = readFileSync(path.join(skills, name, 'SKILL.md'), 'utf8');
    return /Version (\d+)/.exec(text)?.[1];
  });
  const isWhole = versions.length === skillCount;
  return [...new Set(versions), ...(isWhole ? [] : ['incomplete'])].join(' and ');
}
