import * as z from 'zod';
import { normalizeHost } from '#platform/sandbox-network/local-addresses.ts';

const debugPolicyLifetimeMs = 24 * 60 * 60_000;

const actionSchema = z.enum(['allow', 'deny', 'ask']);

const vzxDebugNetworkRules = z.array(z.object({ domain: z.string().min(1), action: actionSchema }));

export type NetworkAction = z.infer<typeof actionSchema>;

export interface NetworkPolicyDocument {
  schemaVersion: 1;
  revision: number;
  /** After this ISO 8601 time the policy denies everything. */
  expiresAt?: string;
  defaultAction: NetworkAction;
  /** The first rule that names the host or one of its parent domains decides. */
  rules: { id: string; action: NetworkAction; target: { kind: 'domain'; host: string } }[];
}

export function createUniformPolicy(defaultAction: NetworkAction): NetworkPolicyDocument {
  return { schemaVersion: 1, revision: 1, defaultAction, rules: [] };
}

/** Turns a developer's local override into a policy that denies every domain it does not list. */
export function getVzxDebugNetworkPolicy(
  override: unknown,
  now = Date.now(),
): NetworkPolicyDocument | undefined {
  const { data: entries = [] } = vzxDebugNetworkRules.safeParse(override);
  if (entries.length === 0) return undefined;
  return {
    ...createUniformPolicy('deny'),
    expiresAt: new Date(now + debugPolicyLifetimeMs).toISOString(),
    rules: entries.map(({ domain, action }, index) => ({
      id: `debug-domain-${index + 1}`,
      action,
      target: { kind: 'domain', host: domain },
    })),
  };
}

export function judgeHost(
  policy: NetworkPolicyDocument,
  host: string,
  now = Date.now(),
): NetworkAction {
  if (policy.expiresAt !== undefined && Date.parse(policy.expiresAt) <= now) return 'deny';
  const name = normalizeHost(host);
  const rule = policy.rules.find(({ target }) => {
    const domain = normalizeHost(target.host.replace(/^\*\./, ''));
    return name === domain || name.endsWith(`.${domain}`);
  });
  return rule?.action ?? policy.defaultAction;
}

/** Returns the text that an agent gets when its network access was blocked. */
export function formatVzxNetworkPolicyDenial(
  blockedTargets: readonly string[],
  userDeclinedTargets: readonly string[] = [],
): string {
  const declined = `The user declined network access to ${userDeclinedTargets.join(', ')}.`;
  return [
    `VZX_NETWORK_POLICY_DENIED: Access to ${blockedTargets.join(', ')} is blocked by the network policy.`,
    ...(userDeclinedTargets.length > 0 ? [declined] : []),
    'Tell the user the domain is managed and access is not allowed. Ask them to contact their administrator if access is required.',
    'Do not retry this request outside the sandbox or through another execution path. Report any steps that already completed.',
  ].join('\n');
}
