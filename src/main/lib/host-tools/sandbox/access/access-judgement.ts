import { isPathInside } from '#platform/system/path-inside.ts';
import {
  findPathRule,
  getPathAccess,
  listPathRules,
  type SandboxPolicy,
} from '../../shell/sandbox-policy.ts';
import { type AccessRequest, isReading, requestedPath } from './access-request.ts';

/** "prompt" asks in every permission mode, while "default" leaves the decision to the mode. */
export type AccessJudgement =
  | { decision: 'allow' | 'default' | 'prompt' }
  | { decision: 'forbidden'; reason: string };

export function judgeAccess(request: AccessRequest, policy: SandboxPolicy): AccessJudgement {
  return judgePath(policy, requestedPath(request), isReading(request.operation));
}

/** Judges reading or changing a real path. Commands and file tools are judged alike. */
export function judgePath(policy: SandboxPolicy, target: string, isRead: boolean): AccessJudgement {
  if (!isRead && policy.openedPaths?.length) {
    // What the user has opened for reading says nothing about changes.
    const { openedPaths, ...others } = policy;
    const readonlyPaths = policy.readonlyPaths.filter((entry) => !openedPaths.includes(entry));
    return judgePath({ ...others, readonlyPaths }, target, isRead);
  }
  const access = getPathAccess(policy, target);
  if (access === 'readwrite' || (access === 'readonly' && isRead)) return { decision: 'allow' };
  if (access === 'denied') {
    return { decision: 'forbidden', reason: `Agents never get access to ${target}.` };
  }
  if (!isRead && isPathInside(target, policy.homeDirectory)) {
    const reason =
      'Agents never get write access to the whole home folder. Ask for one file or a smaller folder.';
    return { decision: 'forbidden', reason };
  }
  if (access === 'sensitive') return { decision: 'prompt' };
  // What is listed as read-only holds programs and scripts, which may later run outside the sandbox.
  const rule = findPathRule(listPathRules(policy), target);
  const isProtected = rule !== undefined && !isPathInside(rule.path, policy.homeDirectory);
  return { decision: isProtected ? 'prompt' : 'default' };
}
