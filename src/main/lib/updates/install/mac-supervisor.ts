import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

export interface FinalizeAction {
  kind: 'finalize';
  updaterBinaryPath: string;
  /** The updater's configuration, as it takes it in its argument. */
  configJson: string;
}

interface Options {
  isPackaged: boolean;
  logsDirectory: string;
  log: Pick<CategoryLogger, 'info' | 'error'>;
  platform?: string;
  /** The process that has to end first. */
  oldPid?: number;
  /** How long the script waits for that. */
  waitLimitSeconds?: number;
  now?: Date;
}

/**
 * Starts a script that runs the action once the application has ended, and returns whether it started. It does nothing
 * except in a packaged copy on macOS.
 */
export function spawnMacSupervisor(
  action: FinalizeAction,
  scriptPrefix: string,
  {
    isPackaged,
    logsDirectory,
    log,
    platform = process.platform,
    oldPid = process.pid,
    waitLimitSeconds = 60,
    now = new Date(),
  }: Options,
): boolean {
  if (platform !== 'darwin' || !isPackaged) return false;
  const { kind } = action;
  try {
    const day = [now.getFullYear(), now.getMonth() + 1, now.getDate()]
      .map((part) => String(part).padStart(2, '0'))
      .join('-');
    const directory = path.join(logsDirectory, 'updater', day);
    mkdirSync(directory, { recursive: true });
    const script = createScript(action, {
      oldPid,
      logPath: path.join(directory, 'launcher.log'),
      waitLimitSeconds,
    });
    // Nobody else can put a script in its place in a new private directory.
    const scriptPath = path.join(
      mkdtempSync(path.join(tmpdir(), `${scriptPrefix}-`)),
      `${scriptPrefix}-${oldPid}.sh`,
    );
    writeFileSync(scriptPath, script, { mode: 0o755, flag: 'wx' });
    const child = spawn('/bin/sh', [scriptPath], { detached: true, stdio: 'ignore' });
    child.on('error', (error) => {
      log.error('[NativeUpdater] Failed to spawn macOS supervisor', { kind, error: error.message });
    });
    child.unref();
    if (child.pid === undefined) return false;
    log.info('[NativeUpdater] macOS supervisor spawned', { kind, scriptPath, oldPid });
    return true;
  } catch (error) {
    log.error('[NativeUpdater] Failed to spawn macOS supervisor', {
      kind,
      error: errorMessage(error),
    });
    return false;
  }
}

function createScript(
  { updaterBinaryPath, configJson }: FinalizeAction,
  options: { oldPid: number; logPath: string; waitLimitSeconds: number },
): string {
  return `#!/bin/sh
OLD_PID=${options.oldPid}
LOG_PATH=${quote(options.logPath)}
log() { echo "$(date '+%Y-%m-%d %H:%M:%S') $*" >> "$LOG_PATH"; }
rm -rf "$(dirname "$0")"

waited=0
while kill -0 "$OLD_PID" 2>/dev/null && [ "$waited" -lt ${options.waitLimitSeconds} ]; do
  sleep 1
  waited=$((waited + 1))
done
OLD_ALIVE=0
kill -0 "$OLD_PID" 2>/dev/null && OLD_ALIVE=1

UPDATER_BIN=${quote(updaterBinaryPath)}
UPDATER_CONFIG=${quote(configJson)}
log "supervisor started (finalize): old_pid=$OLD_PID updater=$UPDATER_BIN"
if [ "$OLD_ALIVE" = 1 ]; then
  log "old process still alive after wait limit, aborting finalize to stay safe"
else
  log "old process gone, running staged-only finalize"
  "$UPDATER_BIN" "$UPDATER_CONFIG" >> "$LOG_PATH" 2>&1
  log "finalize updater exited: rc=$?"
fi
`;
}

function quote(text: string): string {
  return `'${text.replaceAll("'", "'\\''")}'`;
}
