import { sha256Hex } from '#main/lib/system/digest.ts';
import type { PermissionMode } from '#shared/chat-session/permission-mode.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  getSecurityPolicyMode,
  SECURITY_POLICY_MODE_DOCUMENTS,
  type SecurityPolicyDocument,
  type SecurityPolicyMode,
} from '#shared/profile/security-policy.ts';
import type { PolicyRequest, PolicyVerdict } from './policy-rules.ts';
import { createPolicyRuntime, type LoadedPolicy, type PolicyRuntime } from './policy-runtime.ts';

interface Deps {
  documents: () => Readonly<Record<SecurityPolicyMode, SecurityPolicyDocument>>;
  getIdentityKey?: () => string | undefined;
  runtime?: PolicyRuntime;
  now?: () => number;
  log: CategoryLogger;
}

interface Candidate {
  document: SecurityPolicyDocument;
  key: string;
  fallback: boolean;
}

/** A busy computer can miss the time limit of a good document. */
const retryAfterTimeoutMs = 60_000;

/** Applies the organisation's rules for shell commands, which override the user's approvals. */
export class SecurityPolicy {
  readonly #deps: Deps;
  readonly #runtime: PolicyRuntime;
  readonly #now: () => number;
  readonly #loaded = new Map<string, LoadedPolicy>();
  /** When each document that did not load may be tried again. */
  readonly #retryTimes = new Map<string, number>();
  readonly #lastGood = new Map<
    SecurityPolicyMode,
    Candidate & { identityKey: string | undefined }
  >();

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#runtime = deps.runtime ?? createPolicyRuntime();
    this.#now = deps.now ?? Date.now;
  }

  /** Returns the verdict for a command, or undefined to leave it to the permission mode. */
  judge(mode: PermissionMode, command: string, actionId = ''): PolicyVerdict | undefined {
    const action = { id: actionId, input: { command } };
    const verdict = this.#judge(getSecurityPolicyMode(mode), { phase: 'action', action });
    return verdict.decision && verdict;
  }

  /** Returns the documents to try for a mode: the configured one, the last that compiled, and the built-in one. */
  candidateDocuments(mode: SecurityPolicyMode): Candidate[] {
    const lastGood = this.#lastGood.get(mode);
    const isOwn = lastGood?.identityKey === this.#deps.getIdentityKey?.();
    const documents = [
      this.#deps.documents()[mode],
      isOwn ? lastGood?.document : undefined,
      SECURITY_POLICY_MODE_DOCUMENTS[mode],
    ];
    return documents
      .flatMap((document, index) =>
        document ? { document, key: sha256Hex(document.rules ?? ''), fallback: index > 0 } : [],
      )
      .filter(
        ({ key }, index, all) =>
          (this.#retryTimes.get(key) ?? 0) <= this.#now() &&
          all.findIndex((other) => other.key === key) === index,
      );
  }

  #judge(mode: SecurityPolicyMode, request: PolicyRequest): PolicyVerdict {
    for (const candidate of this.candidateDocuments(mode)) {
      const {
        document: { rules = '' },
        key,
        fallback,
      } = candidate;
      if (rules.trim() !== '' && !this.#load(key, rules)) continue;
      if (!fallback) this.#remember(mode, candidate);
      const verdict = this.#loaded.get(key)?.judge(request) ?? { justification: {} };
      // A stand-in does not know what the broken document forbids, so it lets nothing through unasked.
      if (!fallback || verdict.decision === 'forbidden') return verdict;
      return { ...verdict, decision: 'prompt', fastPattern: true };
    }
    return { decision: 'prompt', fastPattern: true, justification: {} };
  }

  #load(key: string, rules: string): boolean {
    try {
      if (!this.#loaded.has(key)) this.#loaded.set(key, this.#runtime.load(rules));
      return true;
    } catch (error) {
      const isTimeout = hasErrorCode(error, 'POLICY_LOAD_TIMEOUT');
      this.#retryTimes.set(key, isTimeout ? this.#now() + retryAfterTimeoutMs : Infinity);
      this.#deps.log.error('Failed to read the security policy; every command needs approval', {
        error: errorMessage(error),
      });
      return false;
    }
  }

  /** Records the mode's document as good, and releases the one that it replaces. */
  #remember(mode: SecurityPolicyMode, candidate: Candidate): void {
    const replaced = this.#lastGood.get(mode)?.key;
    this.#lastGood.set(mode, { ...candidate, identityKey: this.#deps.getIdentityKey?.() });
    if (replaced === undefined || [...this.#lastGood.values()].some(({ key }) => key === replaced))
      return;
    this.#loaded.get(replaced)?.close();
    this.#loaded.delete(replaced);
  }
}
