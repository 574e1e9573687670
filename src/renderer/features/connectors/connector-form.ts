import type { LabelKey } from '#shared/locale/page-texts.ts';
import type { ConnectorState } from '#shared/mcp/connector.ts';
import type { ServerConfigEdit } from '#shared/mcp/server-config.ts';
import { parseCommandLine, quoteWord } from './command-line.ts';

/** A variable of a program or a header of a request; both may hold passwords. */
export interface SecretField {
  id: number;
  name: string;
  /** Null is the stored one, which no page ever sees. */
  value: string | null;
}

/** A connector as it stands in its form. */
export interface ConnectorForm {
  name: string;
  kind: 'program' | 'web';
  commandLine: string;
  url: string;
  secrets: Record<ConnectorForm['kind'], SecretField[]>;
}

export type ConnectorFormErrors = Partial<Record<'name' | 'commandLine' | 'url', LabelKey>>;

export function toConnectorForm(connector?: ConnectorState): ConnectorForm {
  const { type, command, url = '', secretNames = [] } = connector?.config ?? { type: 'stdio' };
  const kind = type === 'stdio' ? 'program' : 'web';
  return {
    name: connector?.name ?? '',
    kind,
    commandLine: command ? quoteWord(command) : '',
    url,
    secrets: {
      program: [],
      web: [],
      [kind]: secretNames.map((name, id): SecretField => ({ id, name, value: null })),
    },
  };
}

export function findFormErrors(form: ConnectorForm, before?: ConnectorState): ConnectorFormErrors {
  const errors: ConnectorFormErrors = {};
  if (!form.name.trim()) errors.name = 'connectors.form.nameMissing';
  if (form.kind === 'program') {
    const words = parseCommandLine(form.commandLine);
    if (!words) errors.commandLine = 'connectors.form.quoteOpen';
    else if (!words[0]) errors.commandLine = 'connectors.form.commandMissing';
  } else if (!/^https?:\/\//.test(form.url.trim()) || !URL.canParse(form.url.trim())) {
    const isKept = before && before.config.type !== 'stdio' && !form.url.trim();
    if (!isKept) errors.url = 'connectors.form.urlWrong';
  }
  return errors;
}

/** What to store of a form without errors. What the page was not shown and nobody changed is left out. */
export function toServerConfig(form: ConnectorForm, before?: ConnectorState): ServerConfigEdit {
  const timeout = before?.config.timeout;
  const secrets = Object.fromEntries(
    form.secrets[form.kind]
      .filter(({ name }) => name.trim())
      .map(({ name, value }) => [name.trim(), value]),
  );
  if (form.kind === 'program') {
    const [command = '', ...args] = parseCommandLine(form.commandLine) ?? [];
    const isSameCommand = before && form.commandLine === toConnectorForm(before).commandLine;
    return { command, env: secrets, timeout, ...(!isSameCommand && { args }) };
  }
  return {
    url: form.url.trim() || undefined,
    headers: secrets,
    timeout,
    ...(before?.config.type === 'sse' && { type: 'sse' }),
  };
}
