import { builtinRuleDocument } from './builtin-rules.ts';
import {
  buildRuleResolution,
  buildSensitiveRuleCandidate,
  type RuleCandidate,
  type RuleDocument,
  type RuleResolution,
  type SensitiveAction,
} from './rule-candidate.ts';

interface Deps {
  /** Returns the organisation's part of the rule document. The same object means the same content. */
  readPolicy: () => Partial<RuleDocument>;
  getGeneration: () => number;
}

/** Turns the profile's rule document into a rule file and caches the result. */
export class SensitiveRules {
  readonly #deps: Deps;
  #cached: { key: unknown[]; outcome: RuleCandidate | Error } | undefined;
  #resolution: RuleResolution | undefined;
  #builtin: RuleCandidate | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Throws if the organisation's document is invalid. */
  resolveSensitiveRuleCandidate(): RuleCandidate {
    const { rules, prefilter, filter } = this.#deps.readPolicy();
    const key = [this.#deps.getGeneration(), rules, prefilter, filter];
    if (!this.#cached?.key.every((part, index) => part === key[index])) {
      const document = { prefilter, filter, rules: rules ?? builtinRuleDocument.rules };
      try {
        this.#cached = {
          key,
          outcome: buildSensitiveRuleCandidate(document, rules ? 'profile' : 'builtin'),
        };
      } catch (error) {
        this.#cached = { key, outcome: error as Error };
      }
    }
    const { outcome } = this.#cached;
    if (outcome instanceof Error) throw outcome;
    return outcome;
  }

  /** Returns the organisation's rules, or the built-in ones if those are invalid. */
  getUsableCandidate(): RuleCandidate {
    try {
      return this.resolveSensitiveRuleCandidate();
    } catch {
      return (this.#builtin ??= buildSensitiveRuleCandidate(builtinRuleDocument, 'builtin'));
    }
  }

  resolveSensitiveRuleResolution(
    defaultAction: SensitiveAction,
    candidate = this.getUsableCandidate(),
  ): RuleResolution {
    if (
      this.#resolution?.fingerprint !== candidate.fingerprint ||
      this.#resolution.defaultAction !== defaultAction
    ) {
      this.#resolution = buildRuleResolution(defaultAction, candidate);
    }
    return this.#resolution;
  }
}
