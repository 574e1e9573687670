import { useMutation, useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { ConnectorState } from '#shared/mcp/connector.ts';
import { connectorFailureText } from './connector-texts.ts';
import { findMissingParameters, ParameterFields, toFilledValues } from './parameter-fields.tsx';

interface ParametersDialogProps {
  connector: ConnectorState;
  onClose: () => void;
}

/** Changes the keys and other values that an installed connector asked for. Stored values are never shown. */
export function ParametersDialog({ connector, onClose }: ParametersDialogProps) {
  const { mcp } = useRpc();
  const { name: serverName, displayName, source } = connector;
  const installed = useQuery({
    ...mcp.getMarketServerParameters.queryOptions({ serverName }),
    gcTime: 0,
  });
  const { parameters = [], filledKeys = [] } = installed.data ?? {};
  const [values, setValues] = useState<Record<string, string>>({});
  const [isChecked, setIsChecked] = useState(false);
  const save = useMutation({
    meta: { showsFailure: true },
    mutationFn: async () => {
      const kept = Object.fromEntries(filledKeys.map((key) => [key, null]));
      const filled = toFilledValues(values);
      if (source === 'custom') {
        await mcp.updateConnectorApiKeys.mutate({ serverName, parameters: filled });
      } else {
        await mcp.setMarketServerParameters.mutate({
          serverName,
          parameters: { ...kept, ...filled },
        });
      }
    },
  });
  const submit = (): void => {
    setIsChecked(true);
    if (findMissingParameters(parameters, values, filledKeys).length > 0) return;
    save.mutate(undefined, { onSuccess: onClose });
  };
  const error = installed.error ?? save.error;
  return (
    <FormDialog
      title={t('connectors.parameters.title', { name: displayName })}
      description={t('connectors.parameters.text')}
      action={t('connectors.save')}
      isBusy={save.isPending}
      error={error ? connectorFailureText(error) : undefined}
      onSubmit={submit}
      onClose={onClose}
    >
      {installed.isPending && <SkeletonLines label={t('design.loading')} />}
      <ParameterFields
        parameters={parameters}
        values={values}
        savedKeys={filledKeys}
        isChecked={isChecked}
        onChange={setValues}
      />
    </FormDialog>
  );
}
