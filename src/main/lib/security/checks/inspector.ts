import { randomUUID } from 'node:crypto';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { SensitiveCheck } from '#shared/security/sensitive-checks.ts';
import type { SensitiveDetectorProcess } from '../detector/detector-process.ts';
import type { RuleResolution, SensitiveAction } from '../detector/rule-candidate.ts';
import type { Finding, ScanText } from '../detector/scan-protocol.ts';
import { createSecurityEvent } from '../records/security-events.ts';
import type { recordSecurityProtection } from '../records/security-records.ts';
import type { SensitiveCredentialVault } from '../vault/credential-vault.ts';
import { extractSensitiveTargets, protectSensitiveValue } from '../vault/protect-value.ts';
import { excerptPreview, maskSensitivePreview, planSensitiveActions } from './findings.ts';

interface Deps {
  detector: Pick<SensitiveDetectorProcess, 'mayMatch' | 'ready' | 'ruleResolution' | 'scan'>;
  vault: SensitiveCredentialVault;
  getDefaultAction: () => SensitiveAction;
  record: typeof recordSecurityProtection;
}

export interface Conversation {
  subChatId: string;
  identity: string;
}

/** What was found in some content, and what can be done about it. */
export interface Inspection {
  isDenied: boolean;
  needsDecision: boolean;
  check: Omit<SensitiveCheck, 'source'>;
  /** Replaces every finding or, if the user chose plain text, only those that the rules replace anyway. */
  protect<Value>(value: Value, isPlain: boolean): Value;
  record(source: 'chat_send' | 'tool_result', outcome: 'blocked' | 'protected'): void;
}

/** Tells the model how to treat surrogates. It must not contain their prefix, which the model might repeat. */
export const surrogateNote =
  'The words that begin with NKSECRET are placeholders for protected secrets. Copy one unchanged into a command, ' +
  'a file or a connector call, and the real secret is put in its place. Do not try to reveal it.';

/** Runs the detector over content and applies its findings. */
export class SensitiveInspector {
  readonly #deps: Deps;
  /** The digests of the secrets that the user has let through, so that they are asked once per conversation. */
  readonly #allowed = new Set<string>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns undefined if the texts hold no secret. Texts that could not be checked need a decision. */
  async inspect(
    texts: readonly ScanText[],
    conversation: Conversation,
  ): Promise<Inspection | undefined> {
    const { detector, vault, getDefaultAction } = this.#deps;
    const masked = texts.map((part) => ({ ...part, text: vault.maskIssuedTokens(part.text) }));
    if (!detector.mayMatch(masked)) return undefined;
    let scanned;
    try {
      await detector.ready();
      scanned = {
        resolution: detector.ruleResolution(getDefaultAction()),
        ...(await detector.scan(masked)),
      };
    } catch {
      // The detector has logged why it cannot start.
      return this.#describeUnchecked(conversation);
    }
    const { complete, findings, resolution } = scanned;
    const inspection =
      findings.length > 0 ? this.#describe(texts, findings, resolution, conversation) : undefined;
    return complete || inspection?.isDenied ? inspection : this.#describeUnchecked(conversation);
  }

  #describe(
    texts: readonly ScanText[],
    findings: Finding[],
    resolution: RuleResolution,
    { subChatId, identity }: Conversation,
  ): Inspection | undefined {
    const { vault } = this.#deps;
    const plan = planSensitiveActions(findings, resolution);
    const targetsOf = (list: Finding[]) =>
      list.length > 0
        ? extractSensitiveTargets(texts, { complete: true, findings: list }, resolution.formatOf)
        : [];
    const digestOf = (secret: string) => sha256Hex(`${subChatId}:${secret}`);
    const undecided = targetsOf(plan.prompt).filter(
      ([secret]) => !this.#allowed.has(digestOf(secret)),
    );
    const replaced = targetsOf(plan.replace);
    if (plan.deny.length + undecided.length + replaced.length === 0) return undefined;
    return {
      isDenied: plan.deny.length > 0,
      needsDecision: undecided.length > 0,
      check: {
        token: randomUUID(),
        subChatId,
        count: undecided.length,
        preview: excerptPreview(maskSensitivePreview(texts, findings)),
        canProtect: plan.promptRuleIds.every((ruleId) => resolution.canProtect(ruleId)),
      },
      protect: (value, isPlain) => {
        if (isPlain) for (const [secret] of undecided) this.#allowed.add(digestOf(secret));
        const provisional = randomUUID();
        try {
          const result = protectSensitiveValue(
            value,
            isPlain ? replaced : [...replaced, ...undecided],
            identity,
            provisional,
            { vault },
          );
          vault.bind(provisional, subChatId, identity);
          return result;
        } finally {
          vault.discard(provisional);
        }
      },
      record: this.#createRecorder(subChatId, plan.ruleIds),
    };
  }

  #describeUnchecked({ subChatId }: Conversation): Inspection {
    return {
      isDenied: false,
      needsDecision: true,
      check: { token: randomUUID(), subChatId, count: 0, preview: '', canProtect: false },
      protect: (value) => value,
      record: this.#createRecorder(subChatId, []),
    };
  }

  #createRecorder(subChatId: string, ruleIds: string[]): Inspection['record'] {
    const event = createSecurityEvent(
      { operation: 'read', targets: ruleIds, scopeKnown: ruleIds.length > 0, sensitive: true },
      { subChatId },
    );
    return (source, outcome) =>
      this.#deps.record(event, {
        category: 'sensitive_data',
        source,
        outcome,
        eventDetails: ruleIds.join(', '),
      });
  }
}
