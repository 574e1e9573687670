import { existsSync } from 'node:fs';
import path from 'node:path';
import * as z from 'zod';
import { getChannelDisplayName } from '#main/lib/config/channel-constants.ts';
import { getWindowsInstallRootDir, type Installation } from '#main/lib/config/install-layout.ts';
import { APP_ID, getInstallation } from '#main/lib/config/release.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type RunProgram, runProgram } from '#main/lib/system/run-program.ts';
import { parseJson } from '#shared/json.ts';

const registrationTimeoutMs = 5000;
const maxOutputBytes = 16 * 1024;

const resultSchema = z.object({ status: z.string(), reason: z.string().nullish() });

type RegistrationResult = z.infer<typeof resultSchema>;

interface Deps {
  /** The name under which Windows offers the application for packages. */
  readonly name: string;
  readonly appId: string;
  readonly installation: Installation;
  readonly run: RunProgram;
}

/** Has Windows open packages with this application. Never throws. */
export async function ensureWindowsNkappRegistration({
  name,
  appId,
  installation,
  run,
}: Deps): Promise<RegistrationResult> {
  const { platform, isPackaged, appPath } = installation;
  if (platform !== 'win32' || !isPackaged) {
    return { status: 'skipped', reason: 'unsupported-install' };
  }
  const helper = path.join(appPath, 'resources', 'bin', 'open-with-helper.exe');
  if (!existsSync(helper)) return { status: 'failed', reason: 'helper-missing' };
  const failed = { status: 'failed', reason: 'helper-failed' };
  try {
    const installRoot = getWindowsInstallRootDir(installation);
    const { exitCode, stdout } = await run(
      helper,
      ['--ensure-nkapp-registration', name, `${appId}.Nkapp`, installRoot],
      { timeout: registrationTimeoutMs, maxOutput: maxOutputBytes },
    );
    const answer = parseJson(stdout.replace(/^\uFEFF/, ''));
    if (exitCode !== 0 || answer === undefined) return failed;
    const { data } = resultSchema.safeParse(answer);
    return data ?? { status: 'failed', reason: 'invalid-response' };
  } catch {
    return failed;
  }
}

/** Registers the running copy, and logs the result. */
export async function ensureWindowsNkappAssociation(): Promise<void> {
  const log = createCategoryLogger('Apps');
  try {
    const result = await ensureWindowsNkappRegistration({
      name: getChannelDisplayName(),
      appId: APP_ID,
      installation: getInstallation(),
      run: runProgram,
    });
    if (result.status === 'failed') log.warn('NKAPP association registration failed', result);
    else log.info('NKAPP association registration checked', result);
  } catch (error) {
    log.warn('NKAPP association registration unavailable', { error });
  }
}
