import { useSetAtom } from 'jotai';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { ReferralActivation } from '#shared/rewards/records.ts';
import { closedStepOf, useNewcomerRequest } from './newcomer-request.ts';

/** Shows the welcome gift when a link of the referral programme brings the user back. */
export default function ReferralLinks() {
  const { rpc, scope } = usePageSession();
  const setClosedStep = useSetAtom(closedStepOf(scope.identityKey));
  const [{ requestId }, setRequest] = useNewcomerRequest();
  useSubscription(rpc.rewards.onReferralLink, undefined, {
    onData({ source, ecommerce }: ReferralActivation) {
      setRequest(
        source === 'shop-result' ? { ecommerce, requestId, shopResult: true } : { ecommerce },
      );
      setClosedStep('');
      mainNavigation.navigate({ type: 'new-chat' });
    },
  });
  return null;
}
