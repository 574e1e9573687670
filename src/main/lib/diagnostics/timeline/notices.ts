import path from 'node:path';
import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type {
  FeedbackDeliveryNotice,
  FeedbackDeliveryState,
  FeedbackFailureNotice,
  FeedbackRendererContext,
  FeedbackReportedFile,
} from '#shared/diagnostics/feedback-timeline.ts';
import { isDeliveryActive } from '#shared/diagnostics/feedback-timeline.ts';
import {
  type DismissedReminders,
  noticeKeyPattern,
  type ReminderIdentity,
} from './dismissed-reminders.ts';
import type { TimelineSummary } from './timeline-record.ts';
import type { FeedbackTimelines } from './timelines.ts';
import {
  FeedbackAuthNotReadyError,
  type FeedbackDiagnostics,
  FeedbackScopeChangedError,
  type FeedbackSubmissionScope,
} from './types.ts';

const maxClaims = 500;

/** The delivery notices that a window has shown. */
const claimedNoticesSetting = defineSetting({
  key: 'internal:feedback-delivery-notices',
  schema: z.array(z.unknown()),
  default: [],
  scope: 'device',
});

interface DeliveryRecord {
  requestId: string;
  state: FeedbackDeliveryState;
}

/** The part of the delivery service that knows how feedback has fared. */
interface FeedbackDeliveries {
  /** Returns the deliveries of the current account. */
  list(): Promise<readonly DeliveryRecord[]>;
  getRecordForDiagnostics(
    reference: string | { diagnosticId: string },
    accountScope: string,
  ): Promise<DeliveryRecord | undefined>;
}

interface ListOptions {
  description: string;
  sessionId?: string;
  workDir: string;
  originalWorkDir?: string;
}

interface Deps {
  /** Returns undefined if timelines are not available. */
  recorder: () => FeedbackDiagnostics | undefined;
  timelines: Pick<
    FeedbackTimelines,
    'listAccessibleFeedbackDiagnosticFailures' | 'readAccessibleFeedbackDiagnostic'
  >;
  reminders: DismissedReminders;
  getSubmissionScope: () => FeedbackSubmissionScope;
  isAccountPending: () => boolean;
  deliveries: FeedbackDeliveries;
  /** Lists what a diagnostic package would contain, without packing anything. */
  listPackageFiles: (
    options: ListOptions,
  ) => Promise<readonly { zipPath: string; sourcePath: string }[]>;
  getWorkspaceRoot: () => string;
}

interface NotificationContext {
  /** The account scope whose feedback the page shows. */
  owner: string;
  /** Throws `FeedbackScopeChangedError` once another account or service is in use. */
  assertCurrent: () => void;
}

interface ActionableNotice {
  summary: TimelineSummary;
  identity: ReminderIdentity;
}

interface FailureReference {
  accountKey?: string;
  diagnosticId?: string;
  sequence?: number;
  /** Names feedback without a timeline. */
  requestId?: string;
}

/** Tells the user once, in whichever window asks first, how their feedback has ended. */
export class FeedbackNotices {
  readonly #deps: Deps;
  /** What was claimed while the database was not open. */
  #startupClaims: readonly string[] = [];

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns what ties a page to the current account and service. Throws if the page shows another account. */
  getFeedbackRendererContext(accountKey?: string): FeedbackRendererContext {
    const { accountScope, endpoint } = this.#deps.getSubmissionScope();
    if (accountKey !== undefined && accountKey !== accountScope) {
      throw this.#deps.isAccountPending()
        ? new FeedbackAuthNotReadyError()
        : new FeedbackScopeChangedError();
    }
    const contextKey = sha256Hex(JSON.stringify([accountScope, endpoint]));
    return { accountKey: accountScope, contextKey };
  }

  /** Returns those of the notices that no window has shown yet, and marks them as shown. */
  async claimFeedbackNotifications(
    input: FeedbackRendererContext & { items: readonly FeedbackDeliveryNotice[] },
    { withoutDatabase = false }: { withoutDatabase?: boolean } = {},
  ): Promise<FeedbackDeliveryNotice[]> {
    this.#assertContext(input);
    const deliveries = await this.#deps.deliveries.list();
    this.#assertContext(input);
    const states = new Map(deliveries.map(({ requestId, state }) => [requestId, state]));
    const stored = withoutDatabase ? [] : readStoredClaims();
    const claimed = new Set([...stored, ...this.#startupClaims]);
    const fresh = input.items.filter(({ requestId, state }) => {
      const key = sha256Hex(JSON.stringify([input.contextKey, requestId, state]));
      if (states.get(requestId) !== state || claimed.has(key)) return false;
      claimed.add(key);
      return true;
    });
    const newest = [...claimed].slice(-maxClaims);
    if (withoutDatabase) {
      this.#startupClaims = newest;
    } else if (fresh.length > 0 || this.#startupClaims.length > 0) {
      setSetting(claimedNoticesSetting, newest);
      this.#startupClaims = [];
    }
    return fresh.map(({ requestId, state }) => ({ requestId, state }));
  }

  /** Returns the failures about which the user can do something and that they have not dismissed. */
  async listFeedbackDiagnosticFailures(accountKey?: string): Promise<FeedbackFailureNotice[]> {
    return this.failuresForContext(this.#openContext(accountKey));
  }

  async failuresForContext(context: NotificationContext): Promise<FeedbackFailureNotice[]> {
    const list = async (): Promise<FeedbackFailureNotice[]> => {
      const { timelines } = this.#deps;
      const found = await timelines.listAccessibleFeedbackDiagnosticFailures(context.owner);
      context.assertCurrent();
      return found;
    };
    const identities = new Map<string, ReminderIdentity>();
    for (const { diagnosticId } of await list()) {
      const notice = await this.#actionableNotice(context, diagnosticId);
      if (notice) identities.set(diagnosticId, notice.identity);
    }
    return (await list()).filter(({ diagnosticId, kind, category, phase }) => {
      const identity = identities.get(diagnosticId);
      return identity && !this.#isDismissed({ ...identity, kind, category, phase });
    });
  }

  /** Returns the notice for the window that asks first, and nothing for the others. */
  async claimFeedbackDiagnosticFailure({
    accountKey,
    diagnosticId,
    sequence,
  }: {
    accountKey?: string;
    diagnosticId: string;
    sequence: number;
  }): Promise<FeedbackFailureNotice | undefined> {
    const context = this.#openContext(accountKey);
    const notice = await this.#actionableNotice(context, diagnosticId);
    if (notice?.summary.notificationSequence !== sequence) return undefined;
    const owner = notice.summary.accountScope;
    const claimed = await this.#deps.recorder()?.claim(diagnosticId, sequence, owner, () => {
      context.assertCurrent();
      return !this.#isDismissed(notice.identity);
    });
    context.assertCurrent();
    if (!claimed) return undefined;
    const current = await this.#actionableNotice(context, diagnosticId);
    return current && !this.#isDismissed(current.identity) ? claimed : undefined;
  }

  /** Hides a failure for good. Returns false if there was nothing to dismiss. */
  async dismissFeedbackDiagnosticFailure(input: FailureReference): Promise<boolean> {
    const context = this.#openContext(input.accountKey);
    const target = await this.#reminderTarget(context, input);
    if (!target) return false;
    const { identity, summary } = target;
    const { reminders, recorder } = this.#deps;
    const diagnostics = recorder();
    if (!summary || !diagnostics) {
      reminders.dismissFeedbackDiagnosticReminder(identity);
      return true;
    }
    const { diagnosticId, notificationSequence, accountScope } = summary;
    return diagnostics.acknowledgeFailure(
      diagnosticId,
      notificationSequence,
      accountScope,
      ({ latestFailure }) => {
        context.assertCurrent();
        const { kind, category, phase } = latestFailure ?? {};
        reminders.dismissFeedbackDiagnosticReminder({ ...identity, kind, category, phase });
      },
    );
  }

  /** Returns the files that a diagnostic package would contain, so that the user sees them before anything is sent. */
  async listFeedbackReportedFiles({
    sessionId,
    cwd,
  }: {
    sessionId?: string;
    cwd?: string;
  }): Promise<FeedbackReportedFile[]> {
    const { listPackageFiles, getWorkspaceRoot } = this.#deps;
    const files = await listPackageFiles({
      description: '',
      sessionId,
      workDir: cwd ?? getWorkspaceRoot(),
      originalWorkDir: cwd,
    });
    return files.map(({ zipPath, sourcePath }) => ({
      zipPath,
      sourcePath,
      directory: path.dirname(sourcePath),
    }));
  }

  #assertContext({ accountKey, contextKey }: FeedbackRendererContext): void {
    if (this.getFeedbackRendererContext(accountKey).contextKey !== contextKey) {
      throw new FeedbackScopeChangedError();
    }
  }

  #openContext(accountKey?: string): NotificationContext {
    const context = this.getFeedbackRendererContext(accountKey);
    return { owner: context.accountKey, assertCurrent: () => this.#assertContext(context) };
  }

  #isDismissed(identity: ReminderIdentity): boolean {
    return this.#deps.reminders.isFeedbackDiagnosticReminderDismissed(identity);
  }

  /** Returns the latest failure of a timeline, unless the feedback is on its way again or has arrived. */
  async #actionableNotice(
    context: NotificationContext,
    diagnosticId: string,
  ): Promise<ActionableNotice | undefined> {
    const { timelines } = this.#deps;
    const found = await timelines
      .readAccessibleFeedbackDiagnostic(diagnosticId, context.owner)
      // The timeline was removed meanwhile, to make room for others.
      .catch(() => undefined);
    context.assertCurrent();
    const { summary } = found ?? {};
    if (!summary?.latestFailure) return undefined;
    const { latestFailure, requestId, accountScope, requestedFailures } = summary;
    if (requestId !== undefined) {
      const delivery = await this.#findDelivery(context, { diagnosticId });
      if (!delivery || delivery.state === 'completed' || isDeliveryActive(delivery.state)) {
        return undefined;
      }
    }
    const { kind, category, phase } = latestFailure;
    const reference = { owner: accountScope, diagnosticId, requestId, requestedFailures };
    return { summary, identity: { ...reference, kind, category, phase } };
  }

  async #findDelivery(
    { owner, assertCurrent }: NotificationContext,
    reference: string | { diagnosticId: string },
  ): Promise<DeliveryRecord | undefined> {
    const found = await this.#deps.deliveries.getRecordForDiagnostics(reference, owner);
    assertCurrent();
    return found;
  }

  async #reminderTarget(
    context: NotificationContext,
    { diagnosticId, sequence, requestId }: FailureReference,
  ): Promise<{ identity: ReminderIdentity; summary?: TimelineSummary } | undefined> {
    if (diagnosticId !== undefined) {
      const notice = await this.#actionableNotice(context, diagnosticId);
      return notice?.summary.notificationSequence === sequence ? notice : undefined;
    }
    if (requestId === undefined) return undefined;
    const delivery = await this.#findDelivery(context, requestId);
    return delivery && { identity: { owner: context.owner, requestId, kind: delivery.state } };
  }
}

/** Returns the valid entries of the setting, the newest last. */
function readStoredClaims(): string[] {
  return getSetting(claimedNoticesSetting)
    .filter((key): key is string => typeof key === 'string' && noticeKeyPattern.test(key))
    .slice(-maxClaims);
}
