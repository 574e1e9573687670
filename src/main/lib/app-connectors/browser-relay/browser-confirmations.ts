import type { CallToolResult } from '@modelcontextprotocol/client';
import * as z from 'zod';
import { firstText } from '#main/lib/host-tools/registry/tool-results.ts';
import type {
  ToolConfirmationHandler,
  ToolConfirmationRegistry,
} from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import { browserConnectorName } from '#shared/app-connectors/browser-relay.ts';
import { parseJson } from '#shared/json.ts';
import type { Translator } from '#shared/locale/translate.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';

interface Deps {
  registry: Pick<ToolConfirmationRegistry, 'register'>;
  /** Asks the browser what an action does. */
  describeAction: (input: Record<string, unknown>, signal: AbortSignal) => Promise<CallToolResult>;
  t: Translator;
}

const elementSchema = z.object({ title: z.string(), sent: z.string().optional() });
type Element = z.infer<typeof elementSchema>;

const actionSchema = z.object({
  title: z.string().default(''),
  url: z.string().default(''),
  elements: z.array(elementSchema.nullish()),
});

/** The extension does not check what it gets, so whatever changes the meaning of a call has its type here. */
const inputSchema = z.looseObject({
  text: z.string().default(''),
  key: z.string().default(''),
  submit: z.boolean().optional(),
  fields: z.array(z.object({ text: z.string() })).default([]),
});

const actions = {
  click: 'browser.approve.click',
  type_text: 'browser.approve.fillIn',
  fill_form: 'browser.approve.fillInForm',
  press_key: 'browser.approve.pressKey',
} as const;

/**
 * Has the approvals of actions in the user's browser name the element and the page. Before a form is sent, the user sees what
 * it holds and is asked each time, in every permission mode.
 */
export function registerBrowserConfirmations({ registry, ...deps }: Deps): void {
  const register = (tool: string, handler: ToolConfirmationHandler): void => {
    const key = `${builtinToolPrefix}${browserConnectorName}__${tool}`;
    registry.register(key, handler, { allowsParallelCalls: true, isAnswerableInChat: true });
  };
  for (const tool of Object.keys(actions) as (keyof typeof actions)[]) {
    register(tool, createHandler(tool, deps));
  }
  register('navigate', async ({ url }, { describe }) => {
    if (typeof url === 'string' && /^https?:/i.test(url) && URL.canParse(url)) {
      const title = deps.t('permissions.webPage', { site: new URL(url).host });
      describe?.(async () => ({ title, subject: url }));
    }
    return 'ordinary';
  });
}

function createHandler(
  tool: keyof typeof actions,
  { describeAction, t }: Omit<Deps, 'registry'>,
): ToolConfirmationHandler {
  return async (given, { ask, describe, replaceInput, signal }) => {
    const { data: input, error } = inputSchema.safeParse(given);
    if (!input) throw new Error(z.prettifyError(error));
    const look = async () => {
      const result = await describeAction({ ...given, tool }, signal);
      const action = actionSchema.safeParse(parseJson(firstText(result))).data;
      const [first] = action?.elements ?? [];
      return action && first && { first, shown: show(action, first, input) };
    };
    const show = (
      { title, url, elements }: z.infer<typeof actionSchema>,
      first: Element,
      { key, text, fields }: z.infer<typeof inputSchema>,
    ) => {
      const values = { element: toName(first.title), key, count: fields.length };
      const typed = tool === 'fill_form' ? fields.map((field) => field.text) : [text];
      const lines = typed.flatMap((value, index) =>
        value === '' ? [] : `${toName(elements[index]?.title)}: ${value}`,
      );
      return {
        title: t(actions[tool], values),
        subject: [...lines, first.sent].filter(Boolean).join('\n') || first.title,
        details: [
          { name: t('browser.approve.page'), value: title },
          { name: t('browser.approve.address'), value: url },
        ],
      };
    };
    for (let seen = await look(); ;) {
      // An older extension does not know the question, and a closed tab has no answer.
      if (!seen) return 'ordinary';
      const { first, shown } = seen;
      // The page must not put something else into its place meanwhile.
      if (tool === 'click') replaceInput({ ...given, expectedTitle: first.title });
      if (first.sent === undefined) {
        describe?.(async () => shown);
        return 'ordinary';
      }
      const surfaceDetails = { ...shown, summary: t('browser.approve.sends') };
      if (!(await ask({ surfaceDetails }))) return false;
      // Another step can have filled in the form while the question was open.
      const current = await look();
      if (current?.shown.subject === shown.subject) return true;
      seen = current;
    }
  };
}

/** The extension writes `button "Order"` for the agent. The user knows the element by its name. */
function toName(title = ''): string {
  const [, name] = /^[^"]*"(.+)"$/s.exec(title) ?? [];
  return name === undefined ? title : `“${name}”`;
}
