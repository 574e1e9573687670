import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { deepLinks } from '#main/lib/desktop/deep-links/deep-links.ts';
import { ReferralLinks } from './referral-links.ts';

let links: ReferralLinks | undefined;

export function getReferralLinks(): ReferralLinks {
  return (links ??= new ReferralLinks(() => getAuthManagerV2().getUser()?.id));
}

/** Returns whether the link comes from the referral programme. */
export function acceptReferralLink(link: URL): boolean {
  return getReferralLinks().activateReferral(link, deepLinks.scheme);
}
