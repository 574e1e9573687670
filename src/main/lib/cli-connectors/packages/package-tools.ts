import { randomUUID } from 'node:crypto';
import { chmod, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import {
  assertLocalIdentityScope,
  guardCurrentIdentity,
  requireChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, updateSetting } from '#main/lib/data/settings/settings.ts';
import { t } from '#main/lib/desktop/language.ts';
import {
  recoverInterruptedInstalls,
  removeInstalledDirectory,
} from '#main/lib/extensions/skills/skill-directories.ts';
import { resolveExecutable } from '#main/lib/host-tools/sandbox/host-programs/executables.ts';
import {
  CLI_CONNECTOR_SHIM_ROUTE,
  lowCodeCommands,
  shimName,
} from '#main/lib/host-tools/registry/relay-protocol.ts';
import {
  type CliBundleManifest,
  readBundleManifest,
} from '#main/lib/mcp/markets/managed-cli/bundle-root.ts';
import type { CliBundle } from '#main/lib/mcp/markets/managed-cli/bundle-store.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import type {
  CommandLineTool,
  CommandLineToolAction,
} from '#shared/cli-connectors/command-line-tool.ts';
import { errorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { bundleMarks, type ToolSkills } from '../service-tools/tool-skills.ts';
import { hasFeltoBundle } from '../felto/felto-bundle.ts';
import { hostCliTools } from '../road/host-cli-tools.ts';
import type { CliRun } from '../road/run-cli.ts';
import type { CliInvocation } from '../road/transports.ts';
import { ServiceTool, type ServiceToolDeps } from '../service-tools/service-tool.ts';
import type { CommandLineToolOwner, ListOptions, ToolMention } from '../tool-owner.ts';
import type { NpmPackages } from './npm-packages.ts';
import { downloadPackage, unpackPackage } from './package-files.ts';
import {
  createPackageService,
  getPackageProgram,
  hasPackageProgram,
  readPackageAccount,
  withPackagePrograms,
} from './package-service.ts';

interface Deps {
  /** Returns the folder with the identity's packages. */
  getRoot: (identityKey: string) => string;
  fetch: NetworkFetch;
  packages: Pick<NpmPackages, 'install'>;
  skills: Pick<ToolSkills, 'installBundle' | 'removeBundle' | 'listNames'>;
  createEnvironment: () => Promise<Record<string, string>>;
  /** Returns the commands of the tools that the user has from the market. */
  listMarketCommands: () => Promise<readonly string[]>;
  /** Returns whether the organisation allows the tool. Its rules can name single ones. */
  isAllowed: (manifest: CliBundleManifest) => boolean;
  onChanged: () => void;
  log: CategoryLogger;
}

/** Without a digest, the user vouches for what is at the address. */
export type PackageSource =
  | { file: string }
  /** `resourceId` is that of the market. */
  | { address: string; sha256?: string; resourceId?: string };

interface Package {
  bundle: CliBundle;
  tool: ServiceTool;
}

const idPrefix = 'packages:';
/** Holds the market's id of a tool, and nothing if the user has brought it. */
const originFile = 'origin';
/** An agent that types one of these means the program itself, whether the computer has it or not. */
const reservedCommands: ReadonlySet<string> = new Set(
  ['node', 'npm', 'npx', 'python', 'python3', 'pip', 'uv', 'uvx'].concat(
    ['kpw', 'lark-cli', 'nuvikwork', 'wecom-cli'],
    hostCliTools,
    // These lead to the other tools.
    [shimName, CLI_CONNECTOR_SHIM_ROUTE],
  ),
);

/** Says which tools are switched on. */
const enabledSetting = defineSetting({
  key: 'common-cli:enabled',
  schema: z.record(z.string(), z.boolean()),
  default: {},
  scope: 'identity',
});

/** The command-line tools that the user has added. Each identity has its own. */
export class PackageTools implements CommandLineToolOwner {
  readonly #deps: Deps;
  /** By their folder. */
  readonly #packages = new Map<string, Promise<Package | undefined>>();
  readonly #additions = new KeyedMutex();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async list(options?: ListOptions): Promise<CommandLineTool[]> {
    const rows = (await this.#readAll()).map(async ({ bundle, tool }) => {
      const listed = await tool.list(options);
      const hidden = new Set<CommandLineToolAction>();
      if (!readPackageAccount(bundle)) hidden.add('sign-in').add('sign-out');
      const isComplete = await hasPackageProgram(bundle);
      // Only the ZIP file has what is missing.
      if (!isComplete) hidden.add('install');
      return listed.map((row) => ({
        ...row,
        ...(!isComplete && { problem: t('cliTools.package.damaged') }),
        actions: row.actions.filter((action) => !hidden.has(action)),
      }));
    });
    return (await Promise.all(rows)).flat();
  }

  async run(toolId: string, action: CommandLineToolAction): Promise<void> {
    const folder = path.join(this.#root, toolId.slice(idPrefix.length));
    const known = path.dirname(folder) === this.#root ? await this.#read(folder) : undefined;
    if (!known) throw new Error(t('cliTools.package.gone'));
    await known.tool.run(toolId, action);
    if (action === 'remove') this.#packages.delete(folder);
  }

  async listMentions(): Promise<ToolMention[]> {
    return (await this.#readAll()).flatMap(({ tool }) => tool.listMentions());
  }

  async listCommands(): Promise<string[]> {
    return (await this.#readAll()).flatMap(({ tool }) => tool.listCommands());
  }

  async execute(invocation: CliInvocation): Promise<CliRun> {
    const found = (await this.#readAll()).find(({ tool }) =>
      tool.listCommands().includes(invocation.command),
    );
    if (!found) throw new Error(t('cliTools.package.gone'));
    return found.tool.execute(invocation);
  }

  /**
   * Adds a tool, or replaces the package of one that the user has. Returns the tool's name. Nothing is left behind after a
   * failure.
   */
  add(source: PackageSource): Promise<string> {
    const scope = requireChatIdentityScope();
    return this.#additions.run(scope.identityKey, async () => {
      const { fetch, packages, isAllowed } = this.#deps;
      const root = this.#root;
      await mkdir(root, { recursive: true, mode: 0o700 });
      await recoverInterruptedInstalls(root);
      const work = path.join(root, `.new-package-${randomUUID()}`);
      try {
        const content = path.join(work, 'content');
        await mkdir(content, { recursive: true });
        const archive = 'file' in source ? source.file : path.join(work, 'package.zip');
        if ('address' in source) {
          await downloadPackage(source.address, archive, fetch, source.sha256);
        }
        const bundle = await unpackPackage(archive, content);
        if (!isAllowed(bundle.manifest)) throw new Error(t('cliTools.notAllowed'));
        const origin = ('address' in source && source.resourceId) || '';
        const id = await this.#assertIsFree(bundle, origin);
        await packages.install(bundle);
        if (!(await hasPackageProgram(bundle))) throw new Error(t('cliTools.package.noProgram'));
        // An archive made on Windows has no permissions.
        const { file, firstArgs } = getPackageProgram(bundle);
        if (firstArgs.length === 0) await chmod(file, 0o755);
        assertLocalIdentityScope(scope);
        await this.#put(bundle, id, origin);
        return bundle.manifest.name;
      } finally {
        await rm(work, { recursive: true, force: true, maxRetries: 3 });
      }
    });
  }

  /** Ends what runs for any identity. */
  async stop(): Promise<void> {
    const packages = await Promise.all(this.#packages.values());
    const tools = packages.flatMap((each) => (each ? [each.tool] : []));
    await Promise.all(tools.map((tool) => tool.stop()));
  }

  /** Applies changed rules of the organisation. */
  async reconcile(): Promise<void> {
    await Promise.all((await this.#readAll()).map(({ tool }) => tool.reconcile()));
  }

  /** Returns the tool's id. Throws if its command belongs to another program. */
  async #assertIsFree({ manifest }: CliBundle, origin: string): Promise<string> {
    const { listMarketCommands, createEnvironment } = this.#deps;
    const command = manifest.runtime.logicalCommand;
    // Not every file system tells "Tool" from "tool".
    const name = command.toLowerCase();
    const id = sha256Hex(name).slice(0, 32);
    const folder = path.join(this.#root, id);
    const existing = await this.#read(folder);
    // Any package can bear the name of another one, whose sign-in it would get. Earlier versions have noted no origin.
    const known = await readFile(path.join(folder, originFile), 'utf8').catch(() => origin);
    const isTaken =
      reservedCommands.has(name) ||
      (hasFeltoBundle() && lowCodeCommands.includes(name)) ||
      (existing && (existing.bundle.manifest.name !== manifest.name || known !== origin)) ||
      (await listMarketCommands()).some((other) => other.toLowerCase() === name);
    if (isTaken) throw new Error(t('cliTools.package.commandTaken', { command }));
    const isOnComputer = await resolveExecutable(command, {
      platform: process.platform === 'win32' ? 'win32' : 'darwin',
      cwd: this.#root,
      env: await createEnvironment(),
    }).then(
      () => true,
      () => false,
    );
    if (isOnComputer) throw new Error(t('cliTools.package.onComputer', { command }));
    return id;
  }

  /** Puts the package in place and switches its tool on. */
  async #put(bundle: CliBundle, id: string, origin: string): Promise<void> {
    const folder = path.join(this.#root, id);
    const current = path.join(folder, 'package');
    await (await this.#read(folder))?.tool.stop();
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await writeFile(path.join(folder, originFile), origin);
    // After a crash, `recoverInterruptedInstalls` knows what to do with this name.
    const old = path.join(folder, `.old-package-${randomUUID()}`);
    const hasOld = await pathExists(current);
    if (hasOld) await renameWithRetry(current, old);
    try {
      await renameWithRetry(bundle.root, current);
      this.#packages.set(folder, this.#load(folder));
      await this.run(idPrefix + id, 'install');
    } catch (error) {
      this.#packages.delete(folder);
      if (hasOld) {
        await rm(current, { recursive: true, force: true, maxRetries: 3 });
        await renameWithRetry(old, current);
      } else {
        await removeInstalledDirectory(folder);
      }
      throw error;
    }
    await rm(old, { recursive: true, force: true, maxRetries: 3 });
  }

  async #readAll(): Promise<Package[]> {
    const root = this.#root;
    const names = await readdir(root).catch((error: unknown) => {
      if (errorCode(error) === 'ENOENT') return [];
      throw error;
    });
    const folders = names.filter((name) => !name.startsWith('.'));
    const packages = await Promise.all(folders.map((name) => this.#read(path.join(root, name))));
    return packages.filter((each) => each !== undefined);
  }

  #read(folder: string): Promise<Package | undefined> {
    let known = this.#packages.get(folder);
    if (!known) {
      known = this.#open(folder).catch((error: unknown) => {
        this.#deps.log.warn('Failed to read a command-line tool', { folder, error });
        return undefined;
      });
      this.#packages.set(folder, known);
    }
    return known;
  }

  async #open(folder: string): Promise<Package | undefined> {
    if (!(await pathExists(folder))) return undefined;
    await recoverInterruptedInstalls(folder);
    return this.#load(folder);
  }

  async #load(folder: string): Promise<Package> {
    const root = path.join(folder, 'package');
    const bundle = { root, manifest: await readBundleManifest(root) };
    return { bundle, tool: this.#createTool(path.basename(folder), folder, bundle) };
  }

  #createTool(id: string, folder: string, bundle: CliBundle): ServiceTool {
    const { skills, isAllowed, onChanged, log } = this.#deps;
    const createEnvironment = async () =>
      withPackagePrograms(bundle.root, await this.#deps.createEnvironment());
    const { name, description, runtime } = bundle.manifest;
    const program = getPackageProgram(bundle);
    const find = async () => ((await hasPackageProgram(bundle)) ? program : undefined);
    const requireProgram = async () => {
      if (await find()) return program;
      throw new Error(t('cliTools.package.damaged'));
    };
    return new ServiceTool({
      id: idPrefix + id,
      command: runtime.logicalCommand,
      getTexts: () => ({
        name,
        description: typeof description === 'string' ? description : undefined,
      }),
      program: {
        isSupported: true,
        isInstalling: false,
        find,
        install: requireProgram,
        ensure: requireProgram,
        remove: () => removeInstalledDirectory(folder),
      },
      service: createPackageService(bundle, createEnvironment),
      skill: {
        install: () => skills.installBundle(id, bundle, guardCurrentIdentity()),
        remove: () => skills.removeBundle(id),
        listNames: () => skills.listNames(bundleMarks(id)),
      },
      state: createStoredState(id),
      getDirectory: () => path.join(folder, 'data'),
      createEnvironment,
      isAllowed: () => isAllowed(bundle.manifest),
      onChanged,
      log,
    });
  }

  get #root(): string {
    return this.#deps.getRoot(requireChatIdentityScope().identityKey);
  }
}

function createStoredState(id: string): ServiceToolDeps['state'] {
  return {
    read() {
      const isEnabled = getSetting(enabledSetting)[id];
      if (isEnabled === undefined) return 'absent';
      return isEnabled ? 'on' : 'off';
    },
    write: (state) =>
      updateSetting(enabledSetting, ({ [id]: _previous, ...others }) =>
        state === 'absent' ? others : { ...others, [id]: state === 'on' },
      ),
  };
}
