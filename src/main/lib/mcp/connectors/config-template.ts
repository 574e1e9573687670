import { homedir } from 'node:os';
import { errorMessage } from '#shared/errors.ts';
import { isRecord, type JsonValue } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { type StoredServerConfig, storedServerConfigSchema } from '#shared/mcp/server-config.ts';

/** A value that the user supplies for a connector template. */
export interface TemplateParameter {
  key: string;
  required?: boolean;
  /** If the value is empty, entries that consist only of its placeholder are dropped. */
  omitEmpty?: boolean;
}

const placeholder = /\$\{([^{}]+)\}/g;
const onlyPlaceholder = /^\$\{([^}]+)\}$/;
const omitted = Symbol('omitted');

/** Returns a copy of the template with its placeholders replaced by `values`. */
export function renderMcpConfig<Template extends { [name: string]: JsonValue }>(
  template: Template,
  values: Readonly<Record<string, string>>,
  parameters: readonly TemplateParameter[],
): Template {
  const optional = new Set(
    parameters.filter(({ omitEmpty }) => omitEmpty).map((parameter) => parameter.key),
  );

  const renderText = (text: string): string | typeof omitted => {
    const lone = onlyPlaceholder.exec(text)?.[1];
    if (lone !== undefined && optional.has(lone) && !values[lone]?.trim()) return omitted;
    const filled = text.replaceAll(placeholder, (name, key: string) =>
      Object.hasOwn(values, key) ? values[key]! : name,
    );
    return filled.replace(/^~(?=$|[/\\])/, () => homedir());
  };
  const renderRecord = (record: { [name: string]: JsonValue }): { [name: string]: JsonValue } =>
    Object.fromEntries(
      Object.entries(record).flatMap(([name, item]) => {
        const rendered = render(item);
        return rendered === omitted ? [] : [[name, rendered]];
      }),
    );
  const render = (value: JsonValue): JsonValue | typeof omitted => {
    if (typeof value === 'string') return renderText(value);
    if (Array.isArray(value)) {
      // Array elements are never dropped, because arguments are positional.
      return value.map((item) => {
        const rendered = render(item);
        return rendered === omitted ? '' : rendered;
      });
    }
    if (!isRecord(value)) return value;
    const record = renderRecord(value);
    return Object.keys(record).length === 0 ? omitted : record;
  };
  return renderRecord(template) as Template;
}

/** Returns the configuration with the organisation's `v2` override applied. An invalid override is ignored. */
export function resolveEffectiveConfig(
  config: StoredServerConfig,
  log: CategoryLogger,
): StoredServerConfig {
  const { v2: override, ...rest } = config;
  if (config._source !== 'enterprise' || !isRecord(override)) return config;
  try {
    const effective = storedServerConfigSchema.parse({ ...rest, ...override });
    log.info('Enterprise MCP config v2 override applied', { keys: Object.keys(override) });
    return effective;
  } catch (error) {
    const facts = { error: errorMessage(error) };
    log.error('Failed to apply enterprise MCP config v2 override', facts);
    return config;
  }
}
