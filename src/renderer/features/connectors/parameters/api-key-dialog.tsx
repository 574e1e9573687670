import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { connectorFailureText } from '#renderer/platform/connectors/connector-texts.ts';
import {
  findMissingParameters,
  ParameterFields,
  toFilledValues,
} from '#renderer/platform/connectors/parameter-fields.tsx';

export type ApiKeyPackage = NonNullable<
  Awaited<ReturnType<RpcApi['mcp']['selectApiKeyConnectorPackage']['mutate']>>
>;

interface ApiKeyDialogProps {
  chosen: ApiKeyPackage;
  onClose: () => void;
  onSaved: () => void;
}

/** Asks for the keys of a package that the user has chosen. It is added once its server accepts them. */
export function ApiKeyDialog({ chosen, onClose, onSaved }: ApiKeyDialogProps) {
  const { mcp } = useRpc();
  const { selectionId, displayName, parameters, description, replaces } = chosen;
  const [values, setValues] = useState<Record<string, string>>({});
  const [isChecked, setIsChecked] = useState(false);
  const save = useMutation({
    ...mcp.saveApiKeyConnector.mutationOptions(),
    meta: { showsFailure: true },
  });
  const submit = (): void => {
    setIsChecked(true);
    if (findMissingParameters(parameters, values).length > 0) return;
    save.mutate(
      { selectionId, parameters: toFilledValues(values) },
      { onSuccess: () => onSaved() },
    );
  };
  return (
    <FormDialog
      title={t('connectors.connectTo', { name: displayName })}
      description={replaces ? t('connectors.apiKey.replaces') : description}
      action={t('connectors.connect')}
      isBusy={save.isPending}
      error={save.error ? connectorFailureText(save.error) : undefined}
      onSubmit={submit}
      onClose={onClose}
    >
      <ParameterFields
        parameters={parameters}
        values={values}
        isChecked={isChecked}
        onChange={setValues}
      />
    </FormDialog>
  );
}
