interface ActionError {
  code: string;
  message: string;
}

export type ActionOutcome =
  | { status: 'authorized'; result: Record<string, unknown> }
  | { status: 'declined' | 'expired' | 'failed'; error: ActionError };

const defaults = {
  declined: { code: 'USER_DECLINED', message: 'User declined.' },
  expired: { code: 'ACTION_EXPIRED', message: 'Action expired.' },
  failed: { code: 'ACTION_FAILED', message: 'Action failed.' },
};

/** Returns what became of an action whose status the gateway reports. An unknown status counts as a failure. */
export function mapStatusToOutcome(
  status: string,
  result?: Record<string, unknown>,
  error?: ActionError,
): ActionOutcome {
  if (status === 'authorized') return { status, result: result ?? {} };
  const known = status === 'declined' || status === 'expired' ? status : 'failed';
  return { status: known, error: error ?? defaults[known] };
}
