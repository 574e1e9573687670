export interface FeaturedAudience {
  /** "personal", "enterprise" and other kinds of organisations. */
  audiences?: readonly string[];
  audienceExclusions?: readonly string[];
}

export interface FeaturedViewer {
  type: 'personal' | 'organization';
  premiumSession: boolean;
  organizationType?: string;
  tier?: string;
  deployment?: string;
  /** True for members of the organisation that makes this product. */
  torvaneOrganization: boolean;
}

/** Returns whether the card is meant for the viewer. */
export function matchesAudience(card: FeaturedAudience, viewer: FeaturedViewer): boolean {
  const { audiences, audienceExclusions = [] } = card;
  const { type, premiumSession, organizationType, tier, deployment } = viewer;
  if (viewer.torvaneOrganization && audienceExclusions.includes('torvaneOrganization')) {
    return false;
  }
  if (!audiences) return true;
  return audiences.some((audience) => {
    if (audience === 'personal') return type === 'personal' && !premiumSession;
    if (type !== 'organization') return false;
    if (audience === 'enterprise') return organizationType === 'enterprise';
    return tier === 'enterpriseStandard' && deployment === 'saas';
  });
}

/** Runs the task with a signal that aborts with any of the given ones. Throws at once if one has aborted. */
export async function withAbortSignals<Result>(
  signals: readonly (AbortSignal | undefined)[],
  task: (signal: AbortSignal | undefined) => Promise<Result>,
): Promise<Result> {
  const distinct = Array.from(new Set(signals)).filter((signal) => signal !== undefined);
  for (const signal of distinct) signal.throwIfAborted();
  return task(distinct.length > 1 ? AbortSignal.any(distinct) : distinct[0]);
}
