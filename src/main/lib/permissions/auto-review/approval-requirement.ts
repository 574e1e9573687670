/** Names what already keeps an action within the access that the user has granted. */
export type VerifiedBoundary =
  | 'vzx_shell'
  | 'authorized_file'
  | 'host_readonly'
  | 'builtin_operation';

export interface RequirementInput {
  /** True if the action's execution context is known and current. */
  contextValid: boolean;
  forbidden?: boolean;
  dangerous?: boolean;
  /** True if the action asks for more access than has been granted. */
  permissionExpansion?: boolean;
  strategy: 'on_request' | 'all_actions';
  boundary?: VerifiedBoundary;
}

/** Decides whether an action needs a review. */
export function evaluateApprovalRequirement(input: RequirementInput): {
  decision: 'deny' | 'review' | 'skip';
  reason: string;
} {
  const { contextValid, forbidden, dangerous, permissionExpansion, strategy, boundary } = input;
  if (!contextValid || forbidden) return { decision: 'deny', reason: 'invalid_context_or_policy' };
  if (dangerous) return { decision: 'review', reason: 'dangerous_operation' };
  if (permissionExpansion) return { decision: 'review', reason: 'permission_expansion' };
  if (strategy === 'all_actions') return { decision: 'review', reason: 'all_actions' };
  return boundary
    ? { decision: 'skip', reason: boundary }
    : { decision: 'review', reason: 'unverified_boundary' };
}
