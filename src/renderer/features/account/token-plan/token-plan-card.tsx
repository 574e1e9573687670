import { useAtomValue } from 'jotai';
import { RotateCw } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { readFailureCode } from '#renderer/platform/rpc/error-classifiers.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import type { TokenPlanStatus } from '#shared/account/usage.ts';
import { getLocalizedDisplayName } from '#shared/profile/product.ts';
import {
  formatTokenPlanBalance,
  mapTokenPlanError,
  TokenPlanBinding,
  TOKEN_PLAN_CONVERSION_RATE,
  type TokenPlanAction,
} from './token-plan-rules.ts';
import { useTokenPlanBinding } from './use-token-plan-binding.ts';

interface TokenPlanCardProps {
  userId?: string;
  sorvelAccountUid?: string;
  subscribedPlanName?: string;
  subscriptionState?: string;
  subscriptionPending?: boolean;
  onRefreshSubscription?: () => void;
  /** The console's pages for the plan and for buying one. */
  tokenPlanUrl?: string;
  tokenPlanPurchaseUrl?: string;
  /** Puts the card in a group of its own. */
  separateCard?: boolean;
}

/** Shows the account's token plan, where the deployment offers such plans. */
export function TokenPlanCard(props: TokenPlanCardProps) {
  const { userId, tokenPlanUrl, tokenPlanPurchaseUrl, subscriptionPending, separateCard } = props;
  const enabled = Boolean(tokenPlanUrl && userId);
  const { status, change } = useTokenPlanBinding({ enabled });
  const plan = status.data;
  if (!plan || plan.availability.state === 'unsupported') return null;

  const { bound } = plan.binding;
  const open = (url?: string): void => void (url && openExternal(url));
  const refresh = (): void => {
    change.reset();
    void status.refetch();
    if (!bound) props.onRefreshSubscription?.();
  };
  const actions: Record<TokenPlanAction, () => void> = {
    manage: () => open(tokenPlanUrl),
    account: () => open(tokenPlanUrl),
    purchase: () => open(tokenPlanPurchaseUrl),
    bind: () => change.mutate({ bound: true }),
    retry: refresh,
  };
  const action = status.isError ? 'retry' : TokenPlanBinding(plan);
  const failure = change.error && mapTokenPlanError(readFailureCode(change.error));
  const problem = status.isError ? 'tokenPlan.queryFailed' : failure;
  const isBusy = change.isPending || subscriptionPending || status.isFetching;
  const card = (
    <div>
      <SettingsRow
        title={props.subscribedPlanName ?? t('tokenPlan.title')}
        text={describeState(plan, props)}
      >
        <IconButton icon={RotateCw} label={t('tokenPlan.refresh')} onClick={refresh} />
        {bound && (
          <Button kind="quiet" isBusy={isBusy} onClick={() => change.mutate({ bound: false })}>
            {t('tokenPlan.unbind')}
          </Button>
        )}
        <Button isBusy={isBusy} onClick={actions[action]}>
          {t(`tokenPlan.action.${action}`)}
        </Button>
      </SettingsRow>
      {!status.isFetching && !status.isError && <TokenPlanBalance balance={plan.balance} />}
      {problem && (
        <p role="alert" className="px-4 pb-3 text-danger">
          {t(problem)}
        </p>
      )}
    </div>
  );
  return separateCard ? <SettingsGroup>{card}</SettingsGroup> : card;
}

function describeState({ binding }: TokenPlanStatus, props: TokenPlanCardProps): string {
  const { subscriptionState = 'active', sorvelAccountUid = '' } = props;
  const name = binding.account_name ?? sorvelAccountUid;
  if (subscriptionState !== 'active') return t('tokenPlan.inactive');
  if (binding.bound) return t('tokenPlan.bound', { name });
  const isTaken = binding.eligibility?.reason === 'TOKEN_PLAN_ALREADY_BOUND';
  return t(isTaken ? 'tokenPlan.conflict' : 'tokenPlan.unbound');
}

function TokenPlanBalance({ balance }: Pick<TokenPlanStatus, 'balance'>) {
  const language = useAtomValue(languageAtom);
  const amount = formatTokenPlanBalance(balance, language);
  if (amount === null) return null;
  const product = getLocalizedDisplayName([language]);
  return (
    <div className="px-4 pb-3">
      <p aria-live="polite" className="font-semibold tabular-nums">
        {t('usage.amount.credits', { amount })}
      </p>
      <p className="text-small text-muted">
        {t('tokenPlan.conversion', { product, rate: TOKEN_PLAN_CONVERSION_RATE })}
      </p>
    </div>
  );
}
