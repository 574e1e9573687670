import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { Tabs } from '#renderer/platform/design/tabs.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { ConnectorState } from '#shared/mcp/connector.ts';
import { mcpServerConfigSchema } from '#shared/mcp/server-config.ts';
import { connectorFailureText } from '#renderer/platform/connectors/connector-texts.ts';
import {
  type ConnectorFormErrors,
  canKeepArguments,
  keepsArguments,
  type CustomServerFormValues,
  findFormErrors,
  toCustomServerFormValues,
  toServerConfig,
} from './connector-form.ts';
import { isLocalConnectorUrl } from './local-url.ts';
import { SecretFields } from './secret-fields.tsx';

interface ConnectorDialogProps {
  /** The connector to edit. It is absent when adding one. */
  connector?: ConnectorState;
  onClose: () => void;
  onSaved?: (name: string) => void;
}

export function ConnectorDialog({ connector, onClose, onSaved = onClose }: ConnectorDialogProps) {
  const [form, setForm] = useState(() => toCustomServerFormValues(connector));
  const [isChecked, setIsChecked] = useState(false);
  const save = useSaveConnector(connector);
  const errors = isChecked ? findFormErrors(form, connector) : {};
  const change = (change: Partial<CustomServerFormValues>): void => setForm({ ...form, ...change });

  const submit = (): void => {
    setIsChecked(true);
    if (Object.keys(findFormErrors(form, connector)).length > 0) return;
    save.mutate(form, { onSuccess: () => onSaved(form.name.trim()) });
  };
  return (
    <FormDialog
      title={connector ? t('connectors.change', { name: connector.name }) : t('connectors.add')}
      description={connector ? undefined : t('connectors.add.text')}
      action={t(connector ? 'connectors.save' : 'connectors.connect')}
      error={save.isError ? connectorFailureText(save.error) : undefined}
      isBusy={save.isPending}
      onSubmit={submit}
      onClose={onClose}
    >
      {!connector && (
        <TextField
          label={t('connectors.form.name')}
          value={form.name}
          error={errors.name && t(errors.name)}
          onChange={({ target }) => change({ name: target.value })}
        />
      )}
      <Tabs
        label={t('connectors.form.kind')}
        value={form.serverType === 'stdio' ? 'program' : 'web'}
        onChange={(kind) =>
          change({
            serverType:
              kind === 'program' ? 'stdio' : connector?.config.type === 'sse' ? 'sse' : 'http',
          })
        }
        tabs={[
          {
            id: 'program',
            label: t('connectors.form.program'),
            content: <ProgramFields {...{ connector, form, errors, change }} />,
          },
          {
            id: 'web',
            label: t('connectors.form.web'),
            content: <WebFields {...{ connector, form, errors, change }} />,
          },
        ]}
      />
      {connector && (
        <TextField
          label={t('connectors.form.timeout')}
          inputMode="numeric"
          placeholder={t('connectors.form.timeout.default')}
          value={form.timeout}
          error={errors.timeout && t(errors.timeout)}
          onChange={({ target }) => change({ timeout: target.value })}
        />
      )}
    </FormDialog>
  );
}

interface FieldsProps {
  connector?: ConnectorState;
  form: CustomServerFormValues;
  errors: ConnectorFormErrors;
  change: (change: Partial<CustomServerFormValues>) => void;
}

function ProgramFields({ connector, form, errors, change }: FieldsProps) {
  const hasSaved = connector?.config.hasArguments === true;
  return (
    <div className="flex flex-col gap-4">
      <TextField
        label={t('connectors.form.command')}
        className="font-mono text-small"
        placeholder="npx -y some-server"
        spellCheck={false}
        hint={t(hasSaved ? 'connectors.form.argumentsKept' : 'connectors.form.command.hint')}
        value={form.commandLine}
        error={errors.commandLine && t(errors.commandLine)}
        onChange={({ target }) => change({ commandLine: target.value })}
      />
      {canKeepArguments(form, connector) && (
        <label className="flex items-center gap-2">
          <Switch
            label={t('connectors.form.keepArguments')}
            isOn={keepsArguments(form, connector)}
            onChange={(isOn) => change({ keepsArguments: isOn })}
          />
          {t('connectors.form.keepArguments')}
        </label>
      )}
      <SecretFields
        label={t('connectors.form.variables')}
        fields={form.envVars}
        onChange={(envVars) => change({ envVars })}
      />
    </div>
  );
}

function WebFields({ connector, form, errors, change }: FieldsProps) {
  const isAddressHidden =
    connector !== undefined && connector.config.type !== 'stdio' && !connector.config.url;
  const url = form.url.trim();
  // Stored headers may hold passwords, which are never sent to another server.
  const keepsStored = !url || isSameOrigin(url, connector?.config.url);
  const isOpenlySent = url.startsWith('http://') && URL.canParse(url) && !isLocalConnectorUrl(url);
  return (
    <div className="flex flex-col gap-4">
      <TextField
        label={t('connectors.form.url')}
        type="url"
        placeholder={isAddressHidden ? t('connectors.form.saved') : 'https://example.com/mcp'}
        spellCheck={false}
        hint={isOpenlySent ? t('connectors.form.notEncrypted') : undefined}
        value={form.url}
        error={errors.url && t(errors.url)}
        onChange={({ target }) => change({ url: target.value })}
      />
      <SecretFields
        label={t('connectors.form.headers')}
        fields={form.headers}
        keepsStored={keepsStored}
        onChange={(headers) => change({ headers })}
      />
      <TextField
        label={t('connectors.parameter.optional', { label: t('connectors.form.clientId') })}
        spellCheck={false}
        hint={t('connectors.form.clientId.hint')}
        value={form.clientId}
        onChange={({ target }) => change({ clientId: target.value })}
      />
    </div>
  );
}

function isSameOrigin(url: string, other = ''): boolean {
  return URL.canParse(url) && URL.canParse(other) && new URL(url).origin === new URL(other).origin;
}

function useSaveConnector(connector?: ConnectorState) {
  const { mcp } = useRpc();
  return useMutation({
    meta: { showsFailure: true },
    mutationFn: async (form: CustomServerFormValues) => {
      const config = toServerConfig(form, connector);
      if (connector) {
        const { name: serverName } = connector;
        await mcp.updateCustomMcpServer.mutate({ serverName, newConfig: config, isTyped: true });
      } else {
        await mcp.createCustomMcpServer.mutate({
          serverName: form.name,
          config: mcpServerConfigSchema.parse(config),
        });
      }
    },
  });
}
