import { useMutation } from '@tanstack/react-query';
import { ImagePlus } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { Picture } from '#renderer/platform/design/picture.tsx';
import { Select } from '#renderer/platform/design/select.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { otherPlatform, type PickedEvidence } from '#shared/shops/records.ts';
import { type Shop, shopFailureTexts, type ShopsData, useShopUpdate } from './use-shops.ts';

interface Props {
  data: ShopsData;
  /** Missing for a new shop. */
  shop?: Shop;
  onClose: () => void;
}

/** Adds a shop, which its platform confirms or which is reviewed, or changes a reviewed one. */
export function ShopDialog({ data, shop, onClose }: Props) {
  const platforms = listPlatforms(data);
  const [platform, setPlatform] = useState(shop?.platform ?? platforms[0]?.value);
  const [platformName, setPlatformName] = useState(shop?.platformName ?? '');
  const [name, setName] = useState(shop?.name ?? '');
  const [evidence, setEvidence] = useState<PickedEvidence>();
  const update = useShopUpdate();
  const cancel = useShopUpdate();
  const close = (): void => {
    const { isPending, variables } = update;
    if (isPending && variables.type === 'authorize') {
      cancel.mutate({ type: 'cancelAuthorization', attemptId: variables.attemptId });
    }
    onClose();
  };
  const evidenceId = evidence?.id ?? shop?.evidence?.id;
  const isEntered = platform === otherPlatform;
  const isComplete = platformName.trim() !== '' && name.trim() !== '' && evidenceId !== undefined;
  const submit = (): void => {
    if (isEntered) {
      if (!isComplete) return;
      const entered = { shopId: shop?.id, platformName, name, evidenceId };
      update.mutate({ type: 'saveShop', ...entered }, { onSuccess: onClose });
    } else if (platform) {
      update.mutate(
        { type: 'authorize', attemptId: crypto.randomUUID(), platform },
        {
          onSuccess({ authorization }) {
            onClose();
            if (authorization?.url) void openExternal(authorization.url);
          },
        },
      );
    }
  };
  return (
    <FormDialog
      title={shop ? t('shops.edit', { name: shop.name }) : t('shops.add')}
      action={isEntered ? t('shops.save') : t('shops.verify')}
      isBusy={update.isPending}
      canSubmit={isEntered ? isComplete : platform !== undefined}
      error={update.error ? failureText(update.error, shopFailureTexts) : undefined}
      onSubmit={submit}
      onClose={close}
    >
      {!shop && (
        <Select
          label={t('shops.platform')}
          hint={isEntered ? undefined : t('shops.verify.hint')}
          value={platform}
          options={platforms}
          onChange={setPlatform}
        />
      )}
      {isEntered && (
        <>
          <TextField
            label={t('shops.platformName')}
            value={platformName}
            maxLength={100}
            onChange={({ target }) => setPlatformName(target.value)}
          />
          <TextField
            label={t('shops.name')}
            value={name}
            maxLength={100}
            onChange={({ target }) => setName(target.value)}
          />
          <EvidenceField
            evidence={evidence}
            isReplaced={evidenceId !== undefined}
            onPick={setEvidence}
          />
        </>
      )}
    </FormDialog>
  );
}

/** Returns the platforms that confirm a shop, and the choice to enter another one. */
function listPlatforms({ offer, canEnterShops }: ShopsData) {
  return [
    ...offer.platforms.map(({ id, name }) => ({ value: id, label: name })),
    ...(canEnterShops ? [{ value: otherPlatform, label: t('shops.platform.other') }] : []),
  ];
}

interface EvidenceFieldProps {
  evidence: PickedEvidence | undefined;
  /** Whether there is a picture already. */
  isReplaced: boolean;
  onPick: (evidence: PickedEvidence) => void;
}

function EvidenceField({ evidence, isReplaced, onPick }: EvidenceFieldProps) {
  const { shops } = useRpc();
  const pick = useMutation({
    mutationFn: () => shops.pickEvidence.mutate({ type: 'pickEvidence' }),
    meta: { showsFailure: true },
    onSuccess: (picked) => picked && onPick(picked),
  });
  return (
    <div role="group" aria-label={t('shops.evidence')} className="flex flex-col items-start gap-2">
      <p className="text-small text-muted">{t('shops.evidence.hint')}</p>
      {evidence?.preview && (
        <Picture
          src={evidence.preview}
          alt={evidence.name}
          className="max-h-40 max-w-full rounded-control border border-line"
        />
      )}
      {evidence && (
        <p className="text-small wrap-anywhere" role="status">
          {t('shops.evidence.uploaded', { name: evidence.name })}
        </p>
      )}
      <Button icon={ImagePlus} isBusy={pick.isPending} onClick={() => pick.mutate()}>
        {isReplaced ? t('shops.evidence.replace') : t('shops.evidence.pick')}
      </Button>
      {pick.error && (
        <p role="alert" className="text-small text-danger">
          {failureText(pick.error, shopFailureTexts)}
        </p>
      )}
    </div>
  );
}
