import * as z from 'zod';
import { Emitter } from '#shared/async/emitter.ts';
import {
  type ConnectorAccessPolicySnapshot,
  createConnectorAccessPolicySnapshot,
  isServerAccessMode,
} from './access-policy.ts';

const ruleSchema = z
  .strictObject({ id: z.string(), origin: z.string(), command: z.string() })
  .partial();
const serverPolicySchema = z.object({
  mode: z.enum(['allow_all', 'rules', 'deny_all']),
  rules: z.array(ruleSchema).default([]),
});

/** Combines the account's access with the policy that the server has set for the organisation. */
export class ConnectorExecutionPolicy {
  readonly #managementPolicy: () => ConnectorAccessPolicySnapshot;
  readonly #changed = new Emitter();
  #serverPolicy: z.infer<typeof serverPolicySchema> | undefined;

  readonly onChanged = this.#changed.on;

  constructor(managementPolicy: () => ConnectorAccessPolicySnapshot) {
    this.#managementPolicy = managementPolicy;
  }

  /** Applies the server's policy, or lifts it if there is none. A malformed policy denies all custom connectors. */
  setServerPolicy(policy: unknown): void {
    this.#serverPolicy =
      policy === undefined || policy === null
        ? undefined
        : (serverPolicySchema.safeParse(policy).data ?? { mode: 'deny_all', rules: [] });
    this.#changed.emit();
  }

  readonly getSnapshot = (): ConnectorAccessPolicySnapshot => {
    const management = this.#managementPolicy();
    if (!this.#serverPolicy) return management;
    const fallbackMode = isServerAccessMode(management.mode) ? undefined : management.mode;
    return createConnectorAccessPolicySnapshot({
      ...management,
      ...this.#serverPolicy,
      fallbackMode,
    });
  };
}
