export interface AppEdition {
  tier: 'personal' | 'enterpriseStandard' | 'enterprisePremium';
  deployment: 'saas' | 'dedicated';
}

/** Which edition somebody works with: it follows from how they signed in and what the package is for. */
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
