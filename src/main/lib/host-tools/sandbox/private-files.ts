import path from 'node:path';
import {
  containsRealPath,
  findPathRule,
  listPathRules,
  type SandboxPolicy,
} from '../shell/sandbox-policy.ts';

/**
 * Returns whether a sandboxed command sees a file of its own at this path, which vanishes with the command. Linux gives
 * each command an empty "/tmp", in which only the policy's paths are those of the host.
 */
export function isPrivateFile(
  file: string,
  policy: SandboxPolicy,
  platform = process.platform,
): boolean {
  const target = path.normalize(file);
  if (platform !== 'linux' || target === '/tmp' || !containsRealPath('/tmp', target)) return false;
  const rules = listPathRules(policy);
  return !findPathRule(rules, target) && !rules.some((rule) => containsRealPath(target, rule.path));
}
