import {
  getChatIdentityScope,
  isIdentityPaused,
  waitForChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { isPlainRecord } from '#shared/json.ts';
import {
  mentionsSurrogate,
  type ResultDecision,
  type SensitiveCheck,
} from '#shared/security/sensitive-checks.ts';
import type { SensitiveCredentialVault } from '../vault/credential-vault.ts';
import { listStrings, withFilePathsOf } from '../vault/replace-strings.ts';
import { toScanText } from './findings.ts';
import type { Inspection, SensitiveInspector } from './inspector.ts';
import { assertInertSecrets } from './shell-secrets.ts';
import { withholdSensitiveResult } from './withhold-result.ts';

interface Deps {
  inspector: Pick<SensitiveInspector, 'inspect'>;
  vault: SensitiveCredentialVault;
  isCenterEnabled: () => boolean;
  isDetectionEnabled: () => boolean;
}

export interface ResultContext {
  identityScope: LocalIdentityScope;
  signal: AbortSignal;
  /** False if nobody is at the window. The findings are then protected. */
  canAsk: boolean;
  /** False for a tool that would store its input or pass it to a model. It gets the surrogates. */
  restoresInput: boolean;
}

interface HeldResult {
  check: SensitiveCheck;
  identity: string;
  settle: (decision: ResultDecision) => void;
}

const decisionTimeoutMs = 10 * 60_000;

/** Puts secrets into the input of a tool call, and keeps them out of what the agent reads afterwards. */
export class ToolChecks {
  readonly #deps: Deps;
  readonly #held = new Map<string, HeldResult>();
  readonly #changed = new Emitter();

  readonly onRequestsChanged = this.#changed.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async executeWithSensitiveCredentials<Input extends Record<string, unknown>, Result>(
    input: Input,
    scope: string | undefined,
    run: (input: Input) => Promise<Result>,
    context: ResultContext,
  ): Promise<Result> {
    const { vault, isCenterEnabled } = this.#deps;
    if (!isCenterEnabled()) return run(input);
    await assertSameContext(context);
    const restored = context.restoresInput
      ? this.#restore(input, scope, context.identityScope.identityKey)
      : input;
    let result: Result;
    try {
      result = await run(restored);
    } catch (error) {
      // Even if the centre was switched off meanwhile, the error may quote a restored secret.
      const original = describeError(error);
      const message = await this.admitSensitiveToolResult(vault.redact(original), scope, context);
      // oxlint-disable-next-line preserve-caught-error -- The cause holds the secret.
      throw message === original ? error : new Error(message);
    }
    return this.admitSensitiveToolResult(result, scope, context);
  }

  /** Returns what the agent may see of a result. */
  async admitSensitiveToolResult<Result>(
    result: Result,
    scope: string | undefined,
    context: ResultContext,
  ): Promise<Result> {
    const { inspector, vault, isCenterEnabled, isDetectionEnabled } = this.#deps;
    await assertSameContext(context);
    const identity = context.identityScope.identityKey;
    const redacted = withFilePathsOf(result, vault.redact(result, scope, identity));
    if (!isCenterEnabled() || !isDetectionEnabled()) return redacted;
    const texts = [...new Set(listReadableTexts(redacted))].map((text, index) =>
      toScanText(`result-${index}`, text),
    );
    const inspection = await inspector.inspect(texts, { subChatId: scope ?? '', identity });
    if (!inspection) return redacted;
    const decision = scope === undefined ? 'deny' : await this.#decide(inspection, context);
    await assertSameContext(context);
    if (decision === 'deny') {
      inspection.record('tool_result', 'blocked');
      return withholdSensitiveResult(redacted);
    }
    const admitted = withFilePathsOf(redacted, inspection.protect(redacted, decision === 'plain'));
    if (decision === 'protected') inspection.record('tool_result', 'protected');
    return admitted;
  }

  listRequests(): SensitiveCheck[] {
    return this.#listOwn().map(({ check }) => check);
  }

  /** Applies the user's decision. Returns false if the result is no longer held. */
  resolve(token: string, decision: ResultDecision): boolean {
    const held = this.#listOwn().find(({ check }) => check.token === token);
    if (!held || (decision === 'protected' && !held.check.canProtect)) return false;
    held.settle(decision);
    return true;
  }

  #restore<Input extends Record<string, unknown>>(
    input: Input,
    scope: string | undefined,
    identity: string,
  ): Input {
    const { vault } = this.#deps;
    if (!listStrings(input).some(mentionsSurrogate)) return input;
    if (scope === undefined) throw new Error('Protected credential requires a conversation');
    vault.load(scope, identity);
    if (typeof input.command === 'string')
      assertInertSecrets(input.command, (token) => vault.restore(token, scope, identity));
    return vault.restore(input, scope, identity);
  }

  async #decide(
    { isDenied, needsDecision, check }: Inspection,
    { canAsk, signal, identityScope }: ResultContext,
  ): Promise<ResultDecision> {
    if (isDenied || signal.aborted) return 'deny';
    if (!needsDecision) return 'protected';
    const safeDefault = check.canProtect ? 'protected' : 'deny';
    if (!canAsk) return safeDefault;
    return new Promise((resolve) => {
      const timer = setTimeout(() => settle(safeDefault), decisionTimeoutMs);
      const onAbort = (): void => settle('deny');
      const settle = (decision: ResultDecision): void => {
        clearTimeout(timer);
        signal.removeEventListener('abort', onAbort);
        this.#held.delete(check.token);
        this.#changed.emit();
        resolve(decision);
      };
      signal.addEventListener('abort', onAbort);
      this.#held.set(check.token, {
        check: { ...check, source: 'tool_result' },
        identity: identityScope.identityKey,
        settle,
      });
      this.#changed.emit();
    });
  }

  #listOwn(): HeldResult[] {
    return [...this.#held.values()].filter(
      ({ identity }) => identity === getChatIdentityScope()?.identityKey,
    );
  }
}

async function assertSameContext({ identityScope, signal }: ResultContext): Promise<void> {
  try {
    // A stopped call still reports what it has done, so the signal only ends a wait.
    await waitForChatIdentityScope(
      identityScope,
      isIdentityPaused(identityScope) ? signal : undefined,
    );
  } catch (cause) {
    signal.throwIfAborted();
    throw new Error('Sensitive result context changed', { cause });
  }
}

/** Includes the cause, because the gateway shows it to the model. */
function describeError(error: unknown): string {
  const cause = error instanceof Error ? error.cause : undefined;
  return cause instanceof Error ? `${errorMessage(error)}: ${cause.message}` : errorMessage(error);
}

/** Lists a result's keys and texts, without the encoded bytes of pictures and other media. */
function listReadableTexts(value: unknown): string[] {
  if (typeof value === 'string') return [value];
  if (Array.isArray(value)) return value.flatMap(listReadableTexts);
  if (!isPlainRecord(value) || value.type === 'image' || value.type === 'audio') return [];
  return Object.entries(value).flatMap(([key, member]) =>
    // A key such as "password" marks its value as a secret.
    typeof member === 'string' && !member.includes('\n')
      ? [`${key}: ${member}`]
      : [key, ...listReadableTexts(member)],
  );
}
