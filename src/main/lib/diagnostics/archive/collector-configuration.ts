import type { PackageLimits } from './archive-contents.ts';
import type { ReadRule } from './source-files.ts';

export interface CollectorConfiguration extends PackageLimits {
  historicalRunLog: ReadRule;
  appRuntimeLog: ReadRule;
  updaterLog: ReadRule;
  projectSettings: ReadRule;
  extraFile: ReadRule;
  /** The number of earlier launches whose logs are taken, besides those of this one. */
  earlierRunCount: number;
  appRuntimeLogMaxFiles: number;
  recentUpdaterDayCount: number;
  updaterLogTotalMax: number;
  crashDumpMaxSize: number;
}

export const megabyte = 1024 * 1024;

export const logTail = { mode: 'tail', completeLines: true } as const;

/** Removing the secrets from a megabyte blocks the process for about 30 ms, so no more is taken of one file. */
export const defaultConfiguration: CollectorConfiguration = {
  softPackageSize: 32 * megabyte,
  hardPackageSize: 64 * megabyte,
  historicalRunLog: { maxSize: megabyte, headSize: megabyte / 8, completeLines: true },
  appRuntimeLog: { ...logTail, maxSize: megabyte },
  updaterLog: { ...logTail, maxSize: megabyte },
  projectSettings: { mode: 'head', completeLines: true, maxSize: megabyte },
  extraFile: { ...logTail, maxSize: megabyte },
  earlierRunCount: 2,
  appRuntimeLogMaxFiles: 20,
  recentUpdaterDayCount: 3,
  updaterLogTotalMax: 4 * megabyte,
  crashDumpMaxSize: 16 * megabyte,
};
