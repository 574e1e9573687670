import { chmod, readFile } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { macFiles } from './runtime-paths.ts';

interface Deps {
  runProgram: RunProgram;
  /** The Apple team that signs the product. */
  teamIdentifier: string;
  log: CategoryLogger;
}

interface RepairSteps {
  needsRepair: () => Promise<boolean>;
  reinstall: () => Promise<unknown>;
  isUnofficiallySigned: () => Promise<boolean>;
}

const toolOptions = { timeout: 5000 };
const maxRepairRounds = 2;
const privacyServices = ['Accessibility', 'ScreenCapture'];

/** Returns the plug-in's version. Throws if it has none. */
export async function readMacPluginJson(pluginDir: string): Promise<string> {
  const file = path.join(pluginDir, 'plugin.json');
  const version = await readField(file, 'version');
  if (typeof version === 'string' && version) return version;
  throw new Error(`computer-use macOS plugin.json 缺少 version 字段：${file}`);
}

/** Returns the plug-in's servers, with their commands as absolute paths. */
export async function readMacMcpServers(
  pluginDir: string,
): Promise<Record<string, { command: string }>> {
  const file = path.join(pluginDir, '.mcp.json');
  const servers = await readField(file, 'mcpServers');
  const malformed = (problem: string) => new Error(`computer-use macOS .mcp.json ${problem}`);
  if (!isRecord(servers)) throw malformed(`缺少 mcpServers：${file}`);
  const entries = Object.entries(servers).map(([name, server]) => {
    if (!isRecord(server)) throw malformed(`中 ${name} 配置不是对象`);
    const { command } = server;
    if (typeof command !== 'string' || !command) {
      throw malformed(`中 ${name}.command 非字符串或为空`);
    }
    const resolved = path.isAbsolute(command) ? command : path.resolve(pluginDir, command);
    return [name, { ...server, command: resolved }] as const;
  });
  return Object.fromEntries(entries);
}

export async function writeMacRuntimeMcpJson(pluginDir: string): Promise<void> {
  const content = JSON.stringify({ mcpServers: await readMacMcpServers(pluginDir) }, null, 2);
  await writeFileAtomic(path.join(pluginDir, macFiles.runtimeMcpJson), content);
}

/** Maintains the installed plug-in. It never edits or re-signs the applications, which authorise their callers. */
export class MacPlugin {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async chmodMacPluginExecutables(pluginDir: string): Promise<void> {
    for (const file of [macFiles.runtimeExecutable, macFiles.bridgeExecutable]) {
      await chmod(path.join(pluginDir, file), 0o755).catch((error: unknown) => {
        const fields = { file, error: errorMessage(error) };
        this.#deps.log.warn('Failed to chmod computer-use macOS plugin executable', fields);
      });
    }
  }

  /** Returns true for a missing or broken signature too, and false if `codesign` cannot be run. */
  async isMacPluginUnofficiallySigned(pluginDir: string): Promise<boolean> {
    const { runProgram, teamIdentifier } = this.#deps;
    const app = path.join(pluginDir, macFiles.runtimeApp);
    const shown = await runProgram('codesign', ['-d', '--verbose=2', app], toolOptions);
    if (shown.exitCode !== 0) return shown.stderr.includes('not signed');
    const team = /^TeamIdentifier=(.*)$/m.exec(`${shown.stdout}\n${shown.stderr}`)?.[1];
    if (team?.trim() !== teamIdentifier) return true;
    // Displaying a signature does not check it.
    const verify = ['--verify', '--deep', '--strict', app];
    return Boolean((await runProgram('codesign', verify, toolOptions)).exitCode);
  }

  /** Reinstalls a plug-in with a foreign signature. Throws only if it is left with one. */
  async repairPatchedMacPlugin(steps: RepairSteps): Promise<void> {
    const { log } = this.#deps;
    try {
      for (let round = 0; round < maxRepairRounds; round++) {
        if (!(await steps.needsRepair())) return;
        await steps.reinstall();
      }
      if (!(await steps.needsRepair())) return;
      log.warn(
        'computer-use patched plugin still unrepaired after joining concurrent install checks',
      );
      if (await steps.isUnofficiallySigned()) {
        throw new Error('computer-use plugin signature recovery did not complete');
      }
    } catch (error) {
      const fields = { error: errorMessage(error) };
      log.warn('computer-use patched plugin reinstall failed, keeping existing install', fields);
      if (await steps.isUnofficiallySigned()) throw error;
    }
  }

  async resetMacRuntimePrivacyGrants(infoPlistPath: string): Promise<void> {
    const { runProgram, log } = this.#deps;
    const plist = await readFile(infoPlistPath, 'utf8').catch(() => '');
    const pattern = /<key>CFBundleIdentifier<\/key>\s*<string>([^<]*)<\/string>/;
    const bundleId = pattern.exec(plist)?.[1]?.trim();
    // Without a bundle id, the tool would reset the grants of every application.
    if (!bundleId) {
      log.warn('computer-use runtime bundle id read failed, skipping privacy grant reset');
      return;
    }
    for (const service of privacyServices) {
      const { exitCode } = await runProgram('tccutil', ['reset', service, bundleId], toolOptions);
      if (exitCode !== 0) {
        log.warn('computer-use runtime privacy grant reset failed', { service, bundleId });
      }
    }
  }
}

async function readField(file: string, name: string): Promise<unknown> {
  const document: unknown = JSON.parse(await readFile(file, 'utf8'));
  return isRecord(document) ? document[name] : undefined;
}
