import { isEnterpriseShareId } from '#shared/skills/enterprise-share-id.ts';

/** What a link to a shared skill carries. */
export interface SkillSharePayload {
  mode: string;
  shareId: string;
  /** Lets this window install one skill that the organisation has shared. */
  enterpriseInstallToken?: string;
}

export type SkillShareIntent =
  | { type: 'defer' }
  | { type: 'native'; payload: SkillSharePayload }
  | {
      type: 'skills-navigation';
      pendingShare: { shareId: string; installToken: string };
      shouldResetIframeConfig: true;
    }
  | { type: 'reject-enterprise-share' };

/** Decides who handles a link to a shared skill. A deferred link is resolved again after the sign-in. */
export function resolveSkillShareIntent(
  loginCompleted: boolean,
  payload: SkillSharePayload,
): SkillShareIntent {
  if (!loginCompleted) return { type: 'defer' };
  const { mode, shareId, enterpriseInstallToken: installToken } = payload;
  if (mode !== 'share' || !isEnterpriseShareId(shareId)) return { type: 'native', payload };
  // Any web page can open a link. Only the main process issues the token.
  if (!installToken) return { type: 'reject-enterprise-share' };
  return {
    type: 'skills-navigation',
    pendingShare: { shareId, installToken },
    shouldResetIframeConfig: true,
  };
}
