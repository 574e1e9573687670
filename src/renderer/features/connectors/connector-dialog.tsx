import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { Tabs } from '#renderer/platform/design/tabs.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { ConnectorState } from '#shared/mcp/connector.ts';
import { mcpServerConfigSchema } from '#shared/mcp/server-config.ts';
import {
  type ConnectorForm,
  findFormErrors,
  toConnectorForm,
  toServerConfig,
} from './connector-form.ts';
import { connectorFailureText } from './connector-texts.ts';
import { SecretFields } from './secret-fields.tsx';

interface ConnectorDialogProps {
  /** The connector to edit. It is absent when adding one. */
  connector?: ConnectorState;
  onClose: () => void;
}

export function ConnectorDialog({ connector, onClose }: ConnectorDialogProps) {
  const [form, setForm] = useState(() => toConnectorForm(connector));
  const [isChecked, setIsChecked] = useState(false);
  const save = useSaveConnector(connector);
  const errors = isChecked ? findFormErrors(form, connector) : {};
  const change = (change: Partial<ConnectorForm>): void => setForm({ ...form, ...change });

  const submit = (): void => {
    setIsChecked(true);
    if (Object.keys(findFormErrors(form, connector)).length > 0) return;
    save.mutate(form, { onSuccess: onClose });
  };
  const secretFields = (
    <SecretFields
      label={t(form.kind === 'program' ? 'connectors.form.variables' : 'connectors.form.headers')}
      fields={form.secrets[form.kind]}
      onChange={(fields) => change({ secrets: { ...form.secrets, [form.kind]: fields } })}
    />
  );
  return (
    <FormDialog
      title={connector ? t('connectors.change', { name: connector.name }) : t('connectors.add')}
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
        value={form.kind}
        onChange={(kind) => change({ kind })}
        tabs={[
          {
            id: 'program',
            label: t('connectors.form.program'),
            content: (
              <div className="flex flex-col gap-4">
                <TextField
                  label={t('connectors.form.command')}
                  className="font-mono text-small"
                  placeholder="npx -y some-server"
                  spellCheck={false}
                  hint={t(
                    connector?.config.command
                      ? 'connectors.form.argumentsKept'
                      : 'connectors.form.command.hint',
                  )}
                  value={form.commandLine}
                  error={errors.commandLine && t(errors.commandLine)}
                  onChange={({ target }) => change({ commandLine: target.value })}
                />
                {secretFields}
              </div>
            ),
          },
          {
            id: 'web',
            label: t('connectors.form.web'),
            content: (
              <div className="flex flex-col gap-4">
                <TextField
                  label={t('connectors.form.url')}
                  type="url"
                  placeholder={
                    connector && connector.config.type !== 'stdio' && !connector.config.url
                      ? t('connectors.form.saved')
                      : 'https://example.com/mcp'
                  }
                  spellCheck={false}
                  value={form.url}
                  error={errors.url && t(errors.url)}
                  onChange={({ target }) => change({ url: target.value })}
                />
                {secretFields}
              </div>
            ),
          },
        ]}
      />
    </FormDialog>
  );
}

function useSaveConnector(connector?: ConnectorState) {
  const { mcp } = useRpc();
  return useMutation({
    meta: { showsFailure: true },
    mutationFn: async (form: ConnectorForm) => {
      const config = toServerConfig(form, connector);
      if (connector) {
        const { name: serverName } = connector;
        await mcp.updateCustomMcpServer.mutate({ serverName, newConfig: config });
      } else {
        await mcp.createCustomMcpServer.mutate({
          serverName: form.name,
          config: mcpServerConfigSchema.parse(config),
        });
      }
    },
  });
}
