export type AccessOperation = 'read' | 'list' | 'write' | 'create' | 'delete' | 'rename';

/** Asks for a path that an execution's policy does not cover. */
export interface AccessRequest {
  requestId: string;
  sessionId: string;
  executionId: string;
  path: string;
  normalizedPath?: string;
  /** The destination of a rename. */
  targetPath?: string;
  operation: AccessOperation;
  objectType: 'file' | 'directory' | 'unknown';
  sensitiveRead?: boolean;
  sensitiveWrite?: boolean;
}

export type AuthorizationSource =
  | 'user'
  | 'timeout'
  | 'cancelled'
  | 'policy'
  | 'permission-mode'
  | 'session';

export interface AccessDecision extends Omit<
  AccessRequest,
  'normalizedPath' | 'sensitiveRead' | 'sensitiveWrite'
> {
  type: 'access_decision';
  decision: 'allow' | 'deny';
  authorizationSource: AuthorizationSource;
  reason?: string;
  reasonCode?: string;
}

const reasonCodes: Partial<Record<AuthorizationSource, string>> = {
  user: 'interaction.user-rejected',
  timeout: 'interaction.timed-out',
  cancelled: 'interaction.cancelled',
};

export function allowDecision(request: AccessRequest, source: AuthorizationSource): AccessDecision {
  const { requestId, sessionId, executionId, path, targetPath, operation, objectType } = request;
  return {
    type: 'access_decision',
    requestId,
    sessionId,
    executionId,
    decision: 'allow',
    path,
    targetPath,
    operation,
    objectType,
    authorizationSource: source,
  };
}

export function denyDecision(
  request: AccessRequest,
  reason: string,
  source: AuthorizationSource,
  reasonCode = reasonCodes[source] ?? 'interaction.policy-blocked',
): AccessDecision {
  return { ...allowDecision(request, source), decision: 'deny', reason, reasonCode };
}

export function isReading(operation: AccessOperation): boolean {
  return operation === 'read' || operation === 'list';
}

export function requestedPath({ normalizedPath, path }: AccessRequest): string {
  return normalizedPath || path;
}
