import type { PermissionMode } from '#shared/chat-session/permission-mode.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  getSecurityPolicyMode,
  type SecurityPolicyDocument,
  type SecurityPolicyMode,
} from '#shared/profile/security-policy.ts';
import { judgeCommand, type PolicyVerdict, readPolicyRules } from './policy-rules.ts';

interface Deps {
  documents: () => Readonly<Record<SecurityPolicyMode, SecurityPolicyDocument>>;
  log: CategoryLogger;
}

type Rules = ReturnType<typeof readPolicyRules>;

/** Applies the organisation's rules for shell commands, which override the user's approvals. */
export class SecurityPolicy {
  readonly #deps: Deps;
  /** Caches parsed rules by their source text. Invalid rules are cached as undefined. */
  readonly #rules = new Map<string, Rules | undefined>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the verdict for a command, or undefined to leave it to the permission mode. */
  judge(mode: PermissionMode, command: string): PolicyVerdict | undefined {
    const { rules: source = '' } = this.#deps.documents()[getSecurityPolicyMode(mode)];
    if (!this.#rules.has(source)) this.#rules.set(source, this.#read(source));
    const rules = this.#rules.get(source);
    // Invalid rules must not let commands through unasked.
    return rules ? judgeCommand(rules, command) : { decision: 'prompt', justification: {} };
  }

  #read(source: string): Rules | undefined {
    try {
      return readPolicyRules(source);
    } catch (error) {
      const fields = { error: errorMessage(error) };
      this.#deps.log.error(
        'Failed to read the security policy; every command needs approval',
        fields,
      );
      return undefined;
    }
  }
}
