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

/** What the organisation says about commands, whatever the user has allowed. */
export class SecurityPolicy {
  readonly #deps: Deps;
  /** By their text; undefined for those that cannot be read. */
  readonly #rules = new Map<string, Rules | undefined>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Undefined leaves it to the permission mode. */
  judge(mode: PermissionMode, command: string): PolicyVerdict | undefined {
    const { rules: source = '' } = this.#deps.documents()[getSecurityPolicyMode(mode)];
    if (!this.#rules.has(source)) this.#rules.set(source, this.#read(source));
    const rules = this.#rules.get(source);
    // Rules that are broken must not wave commands through.
    return rules ? judgeCommand(rules, command) : { decision: 'prompt', justification: {} };
  }

  #read(source: string): Rules | undefined {
    try {
      return readPolicyRules(source);
    } catch (error) {
      const facts = { error: errorMessage(error) };
      this.#deps.log.error('The security policy cannot be read; every command is asked for', facts);
      return undefined;
    }
  }
}
