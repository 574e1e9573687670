import { randomUUID } from 'node:crypto';
import { requireChatIdentityScope, waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { TrackingService } from '#main/lib/observability/tracking-service.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import type {
  PendingSubmission,
  SensitivePendingEvent,
  SettledSubmission,
  SubmissionDecision,
} from '#shared/security/sensitive-checks.ts';
import { SECURITY_EVENTS } from '#shared/tracking-events/security.ts';
import type { SensitiveCredentialVault } from '../vault/credential-vault.ts';
import { withFilePathsOf } from '../vault/replace-strings.ts';
import { extractSensitiveText, type Submission } from './findings.ts';
import { type Inspection, type SensitiveInspector, surrogateNote } from './inspector.ts';

interface Deps {
  inspector: Pick<SensitiveInspector, 'inspect'>;
  vault: SensitiveCredentialVault;
  tracking: Pick<TrackingService, 'track'>;
  log: CategoryLogger;
}

export interface CheckedMessage extends Submission {
  subChatId?: string;
  userMessageId?: string;
  userMessageMetadata?: Record<string, unknown>;
}

export interface Sender {
  origin: string;
  /** The window that has sent the message. */
  owner?: string;
  /** Set if nobody is there to decide. The findings are then protected. */
  isUnattended?: boolean;
}

interface Pending {
  snapshot: PendingSubmission;
  owner?: string;
  scope: LocalIdentityScope;
  timer: NodeJS.Timeout;
  complete: (decision: SubmissionDecision) => void;
}

type DecisionSource = SettledSubmission['source'];

const decisionTimeoutMs = 10 * 60_000;

/** Checks messages for secrets before they are stored, and holds them while the user decides. */
export class SubmissionChecks {
  readonly #deps: Deps;
  readonly #pending = new Map<string, Pending>();
  readonly #events = new Emitter<SensitivePendingEvent>();

  readonly onEvent = this.#events.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the message to store. Throws if a rule refuses it or the user cancels it. */
  async check<Message extends CheckedMessage>(message: Message, sender: Sender): Promise<Message> {
    const { inspector, vault } = this.#deps;
    const {
      subChatId = '',
      userMessageId = randomUUID(),
      prompt,
      userMessageParts,
      initialMessageParts,
      runtimeReminders,
    } = message;
    const scope = requireChatIdentityScope();
    const identity = scope.identityKey;
    const given = { prompt, userMessageParts, initialMessageParts, runtimeReminders };
    let content = withFilePathsOf(given, vault.redact(given, subChatId, identity));
    const inspection = await inspector.inspect(extractSensitiveText(content), {
      subChatId,
      identity,
    });
    await waitForChatIdentityScope(scope);
    if (inspection) {
      const decision = await this.#decide(inspection, userMessageId, sender);
      await waitForChatIdentityScope(scope);
      if (decision === 'cancel') {
        inspection.record('chat_send', 'blocked');
        throw new CodedError(
          inspection.isDenied ? 'SENSITIVE_SUBMISSION_DENIED' : 'SENSITIVE_SUBMISSION_CANCELLED',
        );
      }
      content = withFilePathsOf(content, inspection.protect(content, decision === 'plain'));
      if (decision === 'encrypt') inspection.record('chat_send', 'protected');
    }
    const metadata = vault.projectionMetadata(content, subChatId);
    if (!metadata.sensitiveProtection) return message;
    return {
      ...message,
      ...content,
      userMessageParts: content.userMessageParts?.map(renewPreview),
      runtimeReminders: [...(content.runtimeReminders ?? []), surrogateNote],
      userMessageMetadata: { ...message.userMessageMetadata, ...metadata },
    };
  }

  listPending(): PendingSubmission[] {
    return this.#listOwn().map(({ snapshot }) => snapshot);
  }

  /** Applies the user's decision. Returns false if the message is no longer held. */
  resolve(subChatId: string, submissionId: string, decision: SubmissionDecision): boolean {
    const pending = this.#listOwn().find(
      ({ snapshot }) => snapshot.subChatId === subChatId && snapshot.submissionId === submissionId,
    );
    if (!pending || (decision === 'encrypt' && !pending.snapshot.canProtect)) return false;
    this.#settle(pending, decision, 'user');
    return true;
  }

  /** Cancels a held message for the window that has sent it. Returns false for anyone else. */
  denySensitiveSubmission(token: string, owner: string | undefined): boolean {
    const pending = this.#listOwn().find(({ snapshot }) => snapshot.token === token);
    if (!pending || owner === undefined || pending.owner !== owner) return false;
    this.#settle(pending, 'cancel', 'user');
    return true;
  }

  /** Cancels every held message. Their tokens are void afterwards. */
  cancel(): void {
    for (const pending of this.#pending.values()) this.#settle(pending, 'cancel', 'system');
  }

  async #decide(
    { isDenied, needsDecision, check }: Inspection,
    submissionId: string,
    { origin, owner, isUnattended }: Sender,
  ): Promise<SubmissionDecision> {
    if (isDenied) return 'cancel';
    if (!needsDecision) return 'encrypt';
    if (isUnattended) return check.canProtect ? 'encrypt' : 'cancel';
    const snapshot: PendingSubmission = { ...check, source: 'message_send', submissionId, origin };
    return new Promise((complete) => {
      const timer = setTimeout(() => this.#settle(pending, 'cancel', 'timeout'), decisionTimeoutMs);
      const pending: Pending = {
        snapshot,
        owner,
        scope: requireChatIdentityScope(),
        timer,
        complete,
      };
      this.#pending.set(check.token, pending);
      this.#events.emit({ type: 'registered', subChatId: check.subChatId, snapshot });
    });
  }

  #settle(pending: Pending, decision: SubmissionDecision, source: DecisionSource): void {
    const { canProtect: _canProtect, ...held } = pending.snapshot;
    const { token, subChatId, submissionId } = held;
    if (!this.#pending.delete(token)) return;
    clearTimeout(pending.timer);
    this.#deps.log.info('Sensitive pending settled', { subChatId, submissionId, decision, source });
    const status = decision === 'cancel' ? 'cancelled' : 'resolved';
    this.#events.emit({ type: 'settled', ...held, status, decision, source });
    pending.complete(decision);
    if (source !== 'user') return;
    this.#deps.tracking.track({
      event_type: SECURITY_EVENTS.SENSITIVE_DATA_DECISION,
      source: 'message_send',
      decision: decision === 'cancel' ? 'deny' : decision,
    });
  }

  #listOwn(): Pending[] {
    const scope = requireChatIdentityScope();
    return [...this.#pending.values()].filter((pending) =>
      isSameIdentityScope(pending.scope, scope),
    );
  }
}

/** A preview may end in the middle of a secret, where no replacement finds it. */
function renewPreview(part: UserMessagePart): UserMessagePart {
  if (part.type !== 'pasted-text-content' || !part.preview) return part;
  return { ...part, preview: (part.text ?? part.content ?? '').slice(0, part.preview.length) };
}
