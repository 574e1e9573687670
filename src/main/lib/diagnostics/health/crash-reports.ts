import { uptime } from 'node:os';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { LazyService } from '#main/lib/system/lifecycle/lazy-service.ts';
import type { CrashReportOffer } from '#shared/diagnostics/crash-report.ts';
import type { FeedbackPackage, FeedbackSubmissionResult } from '#shared/diagnostics/feedback.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import {
  archivePendingCrashDumps,
  getBrowserCrashDumpDirectory,
  getFatalArtifactDirectories,
} from '../archive/crash-dumps.ts';
import { type FeedbackPackages, getFeedbackPackages } from '../feedback/packages.ts';
import { redactDiagnosticText } from '../redaction.ts';
import { getFeedbackSubmissionScope } from '../timeline/account-scope.ts';
import { readCrashTrackingFacts } from './crash-tracking.ts';
import { findFreshFatalArtifacts } from './fatal-artifacts.ts';
import { getSessionRecord, type SessionFacts, type SessionRecord } from './session-record.ts';
import {
  findSystemCrashReport,
  formatSystemCrashReportForFeedback,
  type SystemCrashReport,
} from './system-crash-report.ts';

const reportDescription = 'Automatic crash report: the previous session ended unexpectedly.';

interface Deps {
  userData: string;
  session: Pick<SessionRecord, 'previous' | 'startedAt' | 'keepPrevious'>;
  packages: () => Pick<FeedbackPackages, 'create' | 'discard' | 'submit'>;
  getAccountScope: () => string;
  /** Returns whether the product offers no feedback. */
  isHidden: () => boolean;
  findSystemReport?: (session: SessionFacts) => Promise<SystemCrashReport | undefined>;
  /** When the computer started, in milliseconds since the epoch. */
  getBootTime?: () => number;
  log: CategoryLogger;
}

/** Offers the user to report that the previous session crashed. */
export class CrashReports {
  readonly #deps: Deps;
  #found: Promise<CrashReportOffer | null> | undefined;
  #isSending = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns null if there is nothing to report, or if the user has already decided. */
  async getOffer(): Promise<CrashReportOffer | null> {
    if (this.#deps.isHidden()) return null;
    this.#found ??= this.#findCrash().then((offer) => {
      this.#deps.session.keepPrevious(offer);
      return offer;
    });
    return this.#found;
  }

  dismiss(): void {
    this.#found = Promise.resolve(null);
    this.#deps.session.keepPrevious(null);
  }

  /** Collects what a report would contain, for the user to read. */
  async createPackage(withMemoryDump: boolean): Promise<FeedbackPackage> {
    const offer = await this.getOffer();
    const withCrashDump = withMemoryDump && offer?.hasMemoryDump === true;
    return this.#deps.packages().create({ description: reportDescription }, { withCrashDump });
  }

  /**
   * Sends the report with the package that the user has read, or with a new one. After a failure it is still on offer.
   * Throws `CRASH_REPORT_ANSWERED` if it was sent or dismissed in another window.
   */
  async send(choice: {
    withMemoryDump: boolean;
    packageId?: string;
  }): Promise<FeedbackSubmissionResult> {
    const { session, findSystemReport = findSystemCrashReport } = this.#deps;
    const { previous } = session;
    if (!previous || this.#isSending) throw new CodedError('CRASH_REPORT_ANSWERED');
    this.#isSending = true;
    try {
      if (!(await this.getOffer())) throw new CodedError('CRASH_REPORT_ANSWERED');
      const result = await this.doAutoReport(previous, await findSystemReport(previous), choice);
      if (result.success) this.dismiss();
      return result;
    } finally {
      this.#isSending = false;
    }
  }

  async doAutoReport(
    previousSession: SessionFacts,
    systemCrashReport?: SystemCrashReport,
    { withMemoryDump = false, packageId }: { withMemoryDump?: boolean; packageId?: string } = {},
  ): Promise<FeedbackSubmissionResult> {
    const { getAccountScope, log } = this.#deps;
    const { startedAt, version, platform, osVersion } = previousSession;
    const packages = this.#deps.packages();
    const collected = packageId ?? (await this.createPackage(withMemoryDump)).packageId;
    const system = systemCrashReport && formatSystemCrashReportForFeedback(systemCrashReport);
    const paragraphs = [
      reportDescription,
      `Previous session: started at ${startedAt}, version ${version}, ${platform} ${osVersion}`,
      ...(system ? [`[macOS System Crash Report]\n${redactDiagnosticText(system)}`] : []),
    ];
    try {
      const result = await packages.submit({
        accountKey: getAccountScope(),
        description: paragraphs.join('\n\n'),
        screenshots: [],
        packageId: collected,
        facts: { ...readCrashTrackingFacts(), category: 'crash' },
      });
      const { requestId } = result;
      if (result.success) log.info('Crash auto-report uploaded', { requestId });
      else {
        const { message } = result;
        log.warn('Crash auto-report upload returned failure', { requestId, message });
      }
      return result;
    } finally {
      // The page discards a package that the user has read.
      if (packageId === undefined) await packages.discard(collected);
    }
  }

  async #findCrash(): Promise<CrashReportOffer | null> {
    const { userData, session, getBootTime = readBootTime, log } = this.#deps;
    const { previous } = session;
    if (!previous) return null;
    const { startedAt, endedAt, hasCrashed = false } = previous;
    try {
      const { crashDumps } = getFatalArtifactDirectories(userData);
      await archivePendingCrashDumps(getBrowserCrashDumpDirectory(userData), crashDumps);
      const sinceMs = Date.parse(startedAt);
      const artifacts = (await findFreshFatalArtifacts(userData, sinceMs)).filter(
        // What has crashed since this start belongs to the next one.
        ({ mtimeMs }) => mtimeMs < Date.parse(session.startedAt),
      );
      const [first] = artifacts;
      if (first) log.info('Fresh fatal artifact found for previous session', { ...first, sinceMs });
      // A power failure is no crash of ours.
      const isInterrupted = hasCrashed || (endedAt === undefined && getBootTime() < sinceMs);
      // The runtime names its reports like "report.20260301.090000.<pid>.0.001.json".
      const isMain = artifacts.some(({ file }) => file.split('.')[3] === String(previous.pid));
      if (!isInterrupted && artifacts.length === 0) return null;
      return {
        crashed: isInterrupted || isMain ? 'application' : 'part',
        startedAt,
        hasMemoryDump: artifacts.some(({ dir }) => dir !== 'archived-node-reports'),
      };
    } catch (error) {
      log.warn('Failed to look for a crash', { error: errorMessage(error) });
      return null;
    }
  }
}

function readBootTime(): number {
  return Date.now() - uptime() * 1000;
}

const reports = new LazyService(
  () =>
    new CrashReports({
      userData: getDeviceUserDataDir(),
      session: getSessionRecord(),
      packages: () => getFeedbackPackages(),
      getAccountScope: () => getFeedbackSubmissionScope().accountScope,
      isHidden: () => !AppProfile.feedback.isOffered(),
      log: createCategoryLogger('CrashReports'),
    }),
);

export const getCrashReports = reports.get;
