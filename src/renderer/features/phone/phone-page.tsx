import { useMutation, useQuery, useQueryClient, useSuspenseQuery } from '@tanstack/react-query';
import { CircleQuestionMark, Smartphone } from 'lucide-react';
import { type SubmitEvent, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { CopyButton } from '#renderer/platform/design/copy-button.tsx';
import { TextField } from '#renderer/platform/design/field.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { ForItLink } from '#renderer/platform/workbench/for-it-link.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import { phoneAddressSchema } from '#shared/phone/access.ts';
import { completeWebAddress } from '#shared/web-address.ts';
import { DeviceList } from './device-list.tsx';
import { PairingDialog } from './pairing-dialog.tsx';

/** Devices connect and disconnect while the page is open. */
const refreshMs = 3000;

export default function PhonePage() {
  const { phone } = useRpc();
  const queryClient = useQueryClient();
  const { data } = useSuspenseQuery({
    ...phone.getAccess.queryOptions(),
    refetchInterval: refreshMs,
  });
  const { enabled, managedByPolicy, unavailableReason, access, ownDeviceId } = data;
  const [isPairing, setIsPairing] = useState(false);
  const refresh = () => queryClient.invalidateQueries(phone.getAccess.queryFilter());
  const change = useMutation({ ...phone.setEnabled.mutationOptions(), onSettled: refresh });
  const isOn = change.isPending ? change.variables : enabled && !managedByPolicy;
  const isOpen = isOn && access?.isOpen === true;
  return (
    <>
      <PageIntro text={t('phone.text')} />
      {managedByPolicy && <Notice tone="info">{t('phone.access.managed')}</Notice>}
      {unavailableReason && unavailableReason !== 'starting' && (
        <Notice tone={unavailableReason === 'start-failed' ? 'warning' : 'info'}>
          {t(`phone.unavailable.${unavailableReason}`)}
        </Notice>
      )}
      <SettingsGroup>
        <SettingsRow title={t('phone.access')} text={t('phone.access.text')}>
          <Switch
            label={t('phone.access')}
            isOn={isOn}
            isDisabled={managedByPolicy || !access}
            onChange={(next) => change.mutate(next)}
          />
        </SettingsRow>
        {isOpen && access.localAddress && (
          <AddressForm
            key={access.address}
            address={access.address ?? ''}
            localAddress={access.localAddress}
            onSaved={refresh}
          />
        )}
      </SettingsGroup>
      {isOpen && access.address && (
        <Button
          kind="primary"
          icon={Smartphone}
          className="mb-8"
          onClick={() => setIsPairing(true)}
        >
          {t('phone.connect')}
        </Button>
      )}
      {access && access.devices.length > 0 && (
        <DeviceList devices={access.devices} ownDeviceId={ownDeviceId} onChanged={refresh} />
      )}
      {isPairing && (
        <PairingDialog
          onClose={() => {
            setIsPairing(false);
            void refresh();
          }}
        />
      )}
    </>
  );
}

/** Says whether phones reach this computer under the address that is saved. */
function AddressCheck({ localAddress: local }: { localAddress: string }) {
  const { phone } = useRpc();
  const check = useQuery({ ...phone.checkAddress.queryOptions(), gcTime: 0 });
  if (!check.data) return null;
  const text = t(`phone.address.${check.data}`, { local });
  return (
    <div role="status" className="mt-2">
      {check.data === 'here' ? (
        <Status tone="ok">{text}</Status>
      ) : (
        <>
          <Notice
            tone="warning"
            action={
              <Button size="small" isBusy={check.isFetching} onClick={() => void check.refetch()}>
                {t('phone.address.check')}
              </Button>
            }
          >
            {text}
          </Notice>
          <AddressHelp />
        </>
      )}
    </div>
  );
}

interface AddressFormProps {
  address: string;
  localAddress: string;
  onSaved: () => Promise<void>;
}

/** Asks for the address under which the user has made the page reachable. */
function AddressForm({ address, localAddress, onSaved }: AddressFormProps) {
  const { phone } = useRpc();
  const [value, setValue] = useState(address);
  const [isMalformed, setIsMalformed] = useState(false);
  const save = useMutation({ ...phone.setAddress.mutationOptions(), onSuccess: onSaved });
  const submit = (event: SubmitEvent): void => {
    event.preventDefault();
    const { data: next } = phoneAddressSchema.safeParse(completeWebAddress(value));
    setIsMalformed(!next);
    if (next) save.mutate(next);
  };
  return (
    <form className="px-4 py-3" noValidate onSubmit={submit}>
      <div className="flex items-start gap-2">
        <div className="flex-1">
          <TextField
            label={t('phone.address')}
            type="url"
            placeholder="https://"
            autoComplete="off"
            spellCheck={false}
            value={value}
            error={isMalformed ? t('phone.address.malformed') : undefined}
            onChange={({ target }) => setValue(target.value)}
          />
        </div>
        <Button type="submit" className="mt-6.5" isBusy={save.isPending}>
          {t('phone.address.save')}
        </Button>
      </div>
      <div className="mt-2 flex items-start gap-1">
        <p className="selectable text-small text-muted">
          {t('phone.address.text', { local: localAddress })}
        </p>
        <CopyButton text={() => localAddress} label={t('phone.address.copy')} />
      </div>
      {address && value === address && <AddressCheck localAddress={localAddress} />}
      {!address && <AddressHelp />}
    </form>
  );
}

function AddressHelp() {
  return (
    <>
      <Button
        kind="quiet"
        size="small"
        icon={CircleQuestionMark}
        className="-ml-2"
        onClick={() => void mainNavigation.navigate({ type: 'guide', page: 'phone' })}
      >
        {t('phone.address.guide')}
      </Button>
      <ForItLink />
    </>
  );
}
