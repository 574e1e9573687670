import type { FeatureScope } from '#main/lib/config/gates/feature-scope.ts';
import { registerFeatureGate } from '#main/lib/config/gates/gate-registry.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const SESSION_INPUTS_RULE_FEATURE_KEY = 'agent.session-inputs-rule';

interface Deps {
  registerGate: typeof registerFeatureGate;
  log: CategoryLogger;
}

interface Choice {
  scopeKey: string;
  enabled: boolean;
}

/** A gate whose first reading holds for the whole sign-in, so that inputs are never treated in two ways. */
export class SessionInputsRule {
  readonly #deps: Deps;
  #registration: { scope: FeatureScope | undefined } | undefined;
  #candidate: Choice | undefined;
  #selection: Choice | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  register(scope: FeatureScope | undefined): void {
    const registration = { scope };
    this.#registration = registration;
    if (this.#candidate?.scopeKey !== (scope && keyOf(scope))) this.#candidate = undefined;
    const accept = (value: unknown): void => {
      if (this.#registration !== registration || !registration.scope?.isCurrent()) return;
      const scopeKey = keyOf(registration.scope);
      if (this.#selection?.scopeKey === scopeKey) return;
      this.#candidate = { scopeKey, enabled: readValue(value) };
    };
    this.#deps.registerGate({
      key: SESSION_INPUTS_RULE_FEATURE_KEY,
      defaults: false,
      dispatchDeletedAsNull: true,
      requireConfirmedInitialResponse: true,
      onChange: accept,
      onFetchRecovered: accept,
      onReset: (reason) => {
        if (this.#registration !== registration) return;
        registration.scope = undefined;
        if (reason === 'client-restart') return;
        this.#candidate = undefined;
        this.#selection = undefined;
      },
    });
  }

  isEnabled(): boolean {
    const scope = this.#registration?.scope;
    if (!scope?.isCurrent()) return false;
    const scopeKey = keyOf(scope);
    if (this.#selection?.scopeKey !== scopeKey) {
      const enabled = this.#candidate?.scopeKey === scopeKey && this.#candidate.enabled;
      this.#selection = { scopeKey, enabled };
      this.#deps.log.info('Session inputs rule selected for login lifecycle', { enabled });
    }
    return this.#selection.enabled;
  }
}

function keyOf({ sourceKey, userId, orgId, teamId }: FeatureScope): string {
  return JSON.stringify([sourceKey, userId, orgId, teamId]);
}

function readValue(given: unknown): boolean {
  const value = typeof given === 'string' ? parseJson(given) : given;
  return value === true || (isRecord(value) && value.enabled === true);
}

let rule: SessionInputsRule | undefined;

export function registerSessionInputsRuleFeature(scope: FeatureScope | undefined): void {
  const log = createCategoryLogger('ChatSession');
  rule ??= new SessionInputsRule({ registerGate: registerFeatureGate, log });
  rule.register(scope);
}

export function isSessionInputsRuleEnabled(): boolean {
  return rule?.isEnabled() ?? false;
}
