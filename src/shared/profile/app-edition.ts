export interface AppEdition {
  tier: 'personal' | 'enterpriseStandard' | 'enterprisePremium';
  deployment: 'saas' | 'dedicated';
}

/** Derives the user's edition from the way they signed in and the package's deployment form. */
export function resolveAppEdition(context: {
  authRealm: 'standard' | 'premiumIam';
  enterpriseIdentity: boolean;
  profileDeployment: AppEdition['deployment'];
}): AppEdition {
  const { authRealm, enterpriseIdentity, profileDeployment: deployment } = context;
  if (authRealm === 'premiumIam' || deployment === 'dedicated') {
    return { tier: 'enterprisePremium', deployment };
  }
  return { tier: enterpriseIdentity ? 'enterpriseStandard' : 'personal', deployment };
}
