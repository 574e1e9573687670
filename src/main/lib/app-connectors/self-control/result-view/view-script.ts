import type { ActionEnvelope } from '../envelopes/envelopes.ts';

/** The names of fields and values, by language. */
type ResultViewLabels = Record<string, { FIELD_LABELS: Labels; ENUM_VALUE_LABELS: Labels }>;

type Labels = Record<string, string>;

/**
 * Shows the result that the embedding page sends. This function is serialised into the result view and may reference
 * nothing outside itself.
 */
export function runResultView(
  labels: ResultViewLabels,
  renderCustomContent: (envelope: unknown) => unknown,
): void {
  const root = document.querySelector('main')!;
  const send = (message: object): void =>
    window.parent.postMessage({ jsonrpc: '2.0', ...message }, '*');
  const element = (tag: string, text = '', className = ''): HTMLElement => {
    const created = document.createElement(tag);
    created.textContent = text;
    created.className = className;
    return created;
  };

  const render = (envelope: ActionEnvelope): void => {
    const custom = renderCustomContent(envelope);
    if (custom instanceof Node) {
      root.replaceChildren(custom);
      return;
    }
    const { key, locale, title, summary, action } = envelope;
    const { FIELD_LABELS: fields, ENUM_VALUE_LABELS: values } = (labels[locale] ?? labels.en)!;
    const show = (value: unknown): string => {
      const text = typeof value === 'string' ? value : JSON.stringify(value);
      return values[text] ?? text;
    };
    const { presentation } = action ?? {};
    const rows = [
      ...(presentation?.changes ?? []).map((change) => {
        const { field, label = fields[field] ?? field } = change;
        const before = 'before' in change ? `${show(change.before)} → ` : '';
        return [label, before + show(change.after)];
      }),
      ...(presentation?.meta ?? []).map(({ label, value }) => [label, value]),
    ];
    const list = element('dl');
    for (const [label, value] of rows) list.append(element('dt', label), element('dd', value));
    const { object = title, summary: outcome = summary } = presentation ?? {};
    // Without a name of its own, the object is called by the end of the key.
    const isNamed = object !== title && !key.endsWith(`.${object}`);
    root.replaceChildren(element('p', isNamed ? `${title}: ${object}` : title, 'title'));
    root.append(rows.length > 0 ? list : element('p', outcome));
    if (presentation?.qrCode) {
      const image = document.createElement('img');
      image.src = presentation.qrCode;
      image.alt = outcome;
      root.append(image);
    }
  };

  window.addEventListener('message', ({ source, data }: MessageEvent) => {
    if (source !== window.parent || typeof data !== 'object' || data === null) return;
    const {
      id,
      method,
      params = {},
      result,
    } = data as {
      id?: number;
      method?: string;
      params?: { theme?: string; structuredContent?: ActionEnvelope };
      result?: { hostContext?: { theme?: string } };
    };
    const theme = params.theme ?? result?.hostContext?.theme;
    if (theme) document.documentElement.dataset.theme = theme;
    if (id === 1 && result) send({ method: 'ui/notifications/initialized', params: {} });
    else if (method === 'ui/notifications/tool-result' && params.structuredContent) {
      render(params.structuredContent);
    } else if (method && id !== undefined) send({ id, result: {} });
  });
  new ResizeObserver(() => {
    const height = Math.ceil(document.documentElement.getBoundingClientRect().height);
    send({ method: 'ui/notifications/size-changed', params: { height } });
  }).observe(document.documentElement);
  send({
    id: 1,
    method: 'ui/initialize',
    params: {
      appInfo: { name: 'Result', version: '1' },
      appCapabilities: {},
      protocolVersion: '2026-01-26',
    },
  });
}
