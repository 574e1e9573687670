import type { PermissionMode } from '#shared/chat-session/permission-mode.ts';
import type { PolicyVerdict } from './policy-rules.ts';
import type { SecurityPolicy } from './security-policy.ts';

export type PolicyGate =
  | { kind: 'none' | 'unavailable' | 'defer'; decision?: undefined }
  /** A terminal verdict decides alone. A combined one only adds to the mode's own approval. */
  | { kind: 'terminal'; decision: 'forbidden' | 'allow' | 'prompt' }
  | { kind: 'combine'; decision: 'allow' | 'prompt' };

/** Returns whether the tool runs its `command` argument in a shell. */
export function isShellTool(toolName: string): boolean {
  return /^(?:Bash|Shell)$|(?:^|__|workspace_)(?:background_)?bash$|host_shell$/.test(toolName);
}

function resolveActionPolicyGate(
  policyApplies: boolean,
  verdict: PolicyVerdict | undefined,
): PolicyGate {
  if (!policyApplies) return { kind: 'none' };
  if (!verdict) return { kind: 'unavailable' };
  const { decision, fastPattern } = verdict;
  if (decision === undefined) return { kind: 'defer' };
  return decision === 'forbidden' || fastPattern
    ? { kind: 'terminal', decision }
    : { kind: 'combine', decision };
}

/** Judges a call's command, if it has one. */
export function judgeShellCall(
  policy: Pick<SecurityPolicy, 'judge'>,
  mode: PermissionMode,
  { command, toolUseId }: { command: string | undefined; toolUseId: string },
): { gate: PolicyGate; verdict?: PolicyVerdict } {
  if (command === undefined) return { gate: resolveActionPolicyGate(false, undefined) };
  const verdict = policy.judge(mode, command, toolUseId);
  return { gate: resolveActionPolicyGate(true, verdict ?? { justification: {} }), verdict };
}
