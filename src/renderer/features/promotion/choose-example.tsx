import { useMutation, useQueryClient } from '@tanstack/react-query';
import { FileText } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { ActionCard, CardGrid } from '#renderer/platform/design/card.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { Spinner } from '#renderer/platform/design/spinner.tsx';
import { Tabs } from '#renderer/platform/design/tabs.tsx';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { PromotionView } from '#shared/promotion/records.ts';

export const failureTexts = {
  PROMOTION_CASE_UNAVAILABLE: 'promotion.failure.case',
  PROMOTION_UNAVAILABLE: 'promotion.failure.unreachable',
  PACKAGE_INVALID: 'promotion.failure.case',
  PACKAGE_TOO_LARGE: 'promotion.failure.case',
  PACKAGE_URL_INVALID: 'promotion.failure.case',
  IMPORT_ALREADY_RUNNING: 'promotion.failure.importing',
} as const;

/** The campaign, or only the example, has been withdrawn. */
const withoutExample: ReadonlySet<PromotionView['stage']> = new Set([
  'disabled',
  'paused',
  'ineligible',
]);

type Role = NonNullable<PromotionView['roles']>[number];

interface ChooseExampleProps {
  roles: readonly Role[];
  title: string;
  description: string;
  isUnexpected?: boolean;
  onClose: () => void;
  /** Called instead of `onClose` once the example has been imported. */
  onChosen?: () => void;
}

/** Offers the examples of each role, and opens the chosen one as a finished task. */
export function ChooseExample({ roles, onChosen, onClose, ...dialog }: ChooseExampleProps) {
  const { desktopPromotion } = useRpc().operation;
  const queryClient = useQueryClient();
  const [chosenRole, setChosenRole] = useState<string>();
  const roleId = roles.find(({ id }) => id === chosenRole)?.id ?? roles[0]?.id ?? '';
  // The examples are large. Choosing one works without this too.
  const prefetch = useEffectEvent((id: string) => {
    desktopPromotion.prefetch.mutate({ roleId: id }).catch(() => {});
  });
  useEffect(() => prefetch(roleId), [roleId]);
  const isOpen = useRef(false);
  useEffect(() => {
    isOpen.current = true;
    return () => void (isOpen.current = false);
  }, []);
  const choose = useMutation({
    mutationFn: (caseId: string) => desktopPromotion.choose.mutate({ roleId, caseId }),
    meta: { showsFailure: true },
    onError: (error) => showErrorToast(error, failureTexts),
    onSuccess(view) {
      if (withoutExample.has(view.stage)) {
        void queryClient.invalidateQueries(desktopPromotion.inspect.queryFilter());
        toast.error(t('promotion.failure.case'));
        return;
      }
      queryClient.setQueryData(desktopPromotion.inspect.queryKey({}), view);
      // A user who has closed the dialog meanwhile does something else.
      if (!isOpen.current) return;
      (onChosen ?? onClose)();
      if (view.replay) mainNavigation.navigate({ type: 'chat', chatId: view.replay.chatId });
    },
  });
  const renderCases = (role: Role | undefined) =>
    role && (
      <CardGrid label={role.title}>
        {role.cases.map(({ id, title, summary }) => (
          <ActionCard
            key={id}
            icon={FileText}
            title={title}
            text={summary}
            onClick={() => choose.mutate(id)}
          />
        ))}
      </CardGrid>
    );
  return (
    <Dialog isOpen width="wide" onClose={onClose} {...dialog}>
      {/* Leaves room for the focus ring of the last card. */}
      <div className="pb-1">
        {choose.isPending ? (
          <p role="status" className="flex items-center gap-2 py-6 text-muted">
            <Spinner />
            {t('promotion.preparing')}
          </p>
        ) : roles.length === 1 ? (
          renderCases(roles[0])
        ) : (
          <Tabs
            label={t('promotion.roles')}
            value={roleId}
            onChange={setChosenRole}
            tabs={roles.map((role) => ({
              id: role.id,
              label: role.title,
              content: renderCases(role),
            }))}
          />
        )}
      </div>
    </Dialog>
  );
}
