import { spawn } from 'node:child_process';
import { closeSync, mkdirSync, openSync } from 'node:fs';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { withProxyEnvironment } from '#main/lib/network/proxy/proxy-environment.ts';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import {
  type UpdaterConfiguration,
  type UpdaterReport,
  updaterReportSchema,
} from '#shared/updates/updater-program.ts';

type Outcome = { isDone: true } | { isDone: false; message: string };

interface Options {
  onReport: (report: UpdaterReport) => void;
  /** Receives the updater's own log, which goes on if this process ends. */
  logsDirectory: string;
}

/**
 * Runs the updater, which goes on if this process ends. Never rejects: whatever goes wrong is in the outcome.
 */
export function runUpdater(
  program: string,
  configuration: UpdaterConfiguration,
  { onReport, logsDirectory }: Options,
): Promise<Outcome> {
  return new Promise((resolve) => {
    let outcome: Outcome | undefined;
    const fail = (message: string) => resolve(outcome ?? { isDone: false, message });
    let logFile: number | undefined;
    try {
      logFile = openLog(logsDirectory);
      const child = spawn(program, [JSON.stringify(configuration)], {
        detached: true,
        env: withProxyEnvironment(process.env),
        windowsHide: true,
        stdio: ['ignore', 'pipe', logFile],
      });
      child.once('error', (error) => fail(errorMessage(error)));
      if (!child.stdout) return;
      createInterface(child.stdout).on('line', (line) => {
        const { data: report } = updaterReportSchema.safeParse(parseJson(line));
        if (report?.type === 'installed') outcome = { isDone: true };
        else if (report?.type === 'failed') outcome = { isDone: false, message: report.message };
        else if (report) onReport(report);
      });
      // Unlike "exit", this event comes only after the last report.
      child.once('close', (code, signal) => fail(`The updater ended with ${signal ?? code}`));
    } catch (error) {
      fail(errorMessage(error));
    } finally {
      if (logFile !== undefined) closeSync(logFile);
    }
  });
}

/** The logger removes the directories of past days. */
function openLog(logsDirectory: string): number {
  const day = new Date().toISOString().slice(0, 10);
  const directory = path.join(logsDirectory, 'updater', day);
  mkdirSync(directory, { recursive: true });
  return openSync(path.join(directory, 'updater.log'), 'a', 0o600);
}
