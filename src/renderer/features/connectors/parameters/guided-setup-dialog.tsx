import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { TextArea } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { ConnectorState } from '#shared/mcp/connector.ts';
import { connectorFailureText } from '#renderer/platform/connectors/connector-texts.ts';

interface GuidedSetupDialogProps {
  connector: ConnectorState;
  onClose: () => void;
}

/** Takes the configuration that the provider's own page shows to its user. */
export function GuidedSetupDialog({ connector, onClose }: GuidedSetupDialogProps) {
  const { mcp } = useRpc();
  const [text, setText] = useState('');
  const [isEmpty, setIsEmpty] = useState(false);
  const apply = useMutation({
    ...mcp.applyGuidedSetupConfig.mutationOptions(),
    meta: { showsFailure: true },
  });
  const submit = (): void => {
    setIsEmpty(!text.trim());
    if (text.trim()) apply.mutate({ serverName: connector.name, text }, { onSuccess: onClose });
  };
  return (
    <FormDialog
      title={t('connectors.parameters.title', { name: connector.displayName })}
      action={t('connectors.connect')}
      isBusy={apply.isPending}
      error={apply.error ? connectorFailureText(apply.error) : undefined}
      onSubmit={submit}
      onClose={onClose}
    >
      <TextArea
        label={t('connectors.guided.text')}
        hint={t('connectors.guided.hint')}
        error={isEmpty ? t('connectors.import.empty') : undefined}
        rows={6}
        className="font-mono text-small"
        spellCheck={false}
        value={text}
        onChange={({ target }) => setText(target.value)}
      />
    </FormDialog>
  );
}
