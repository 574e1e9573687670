import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { translate, type TextKey } from '#shared/locale/translate.ts';
import type { Reply } from '../core/call.ts';
import type { Identity } from './identities.ts';

interface PageOptions {
  language: string;
  identities: [Identity, ...Identity[]];
  /** The origin that the form redirects to, which the content security policy has to allow. */
  returnOrigin?: string;
}

/** Renders the account chooser. The form posts to the page's own URL, which holds the request. */
export function signInPage({ language, identities, returnOrigin }: PageOptions): Reply {
  const text = (key: TextKey): string => escapeHtml(translate(language, key));
  const [first, ...others] = identities;
  const choices = others.map(
    ({ id, name, organization }) => `
      <button class="other" name="identity" value="${id}">
        <span class="initial" aria-hidden="true">${escapeHtml(initial(organization?.name ?? name))}</span>
        <span>${escapeHtml(name)}${organization ? `<small>${escapeHtml(organization.name)}</small>` : ''}</span>
      </button>`,
  );
  const content = `
    <span class="initial large" aria-hidden="true">${escapeHtml(initial(first.name))}</span>
    <h1>${text('localSignIn.title')}</h1>
    <p>${text('localSignIn.explanation')}</p>
    <form method="post">
      <button class="main" name="identity" value="${first.id}" autofocus>${escapeHtml(translate(language, 'localSignIn.continue', { name: first.name }))}</button>
      ${others.length > 0 ? `<h2>${text('localSignIn.others')}</h2>` : ''}
      ${choices.join('')}
      <button class="quiet" name="identity" value="">${text('common.cancel')}</button>
    </form>`;
  return page(language, text('localSignIn.title'), content, returnOrigin);
}

export function brokenLinkPage(language: string): Reply {
  const title = escapeHtml(translate(language, 'localSignIn.brokenLink'));
  const advice = escapeHtml(translate(language, 'localSignIn.startAgain'));
  return { ...page(language, title, `<h1>${title}</h1><p>${advice}</p>`), status: 400 };
}

export function returnToApplicationPage(language: string): Reply {
  const text = escapeHtml(translate(language, 'auth.done.text'));
  return page(language, text, `<p>${text}</p>`);
}

/** Renders a page for the user's browser in the look of the sign-in. `title` and `content` are HTML. */
export function page(language: string, title: string, content: string, returnOrigin = ''): Reply {
  const nonce = randomBytes(16).toString('base64');
  return {
    headers: {
      'content-type': 'text/html; charset=utf-8',
      'cache-control': 'no-store',
      'referrer-policy': 'no-referrer',
      'content-security-policy': [
        "default-src 'none'",
        `style-src 'nonce-${nonce}'`,
        'font-src data:',
        `form-action 'self' ${returnOrigin}`,
        "frame-ancestors 'none'",
        "base-uri 'none'",
      ].join('; '),
    },
    body: `<!doctype html>
<html lang="${language.startsWith('zh') ? 'zh-CN' : 'en'}">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width, initial-scale=1" />
    <title>${title}</title>
    <style nonce="${nonce}">${fontRule()}${style}</style>
  </head>
  <body><main>${content}</main></body>
</html>`,
  };
}

function initial(name: string): string {
  return (Array.from(name)[0] ?? '').toUpperCase();
}

export function escapeHtml(text: string): string {
  return text.replaceAll(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}

/** The build puts the application's font beside the program. */
function fontRule(): string {
  try {
    const font = readFileSync(path.join(import.meta.dirname, 'inter-latin.woff2'), 'base64');
    return `@font-face { font-family: Inter; font-weight: 100 900; src: url(data:font/woff2;base64,${font}); }`;
  } catch {
    return '';
  }
}

/** Matches the colours of the application. */
const style = `
  :root {
    color-scheme: light dark;
    --page: #f6f4f1; --card: #fdfcfb; --text: #22201d; --muted: #625e57; --line: #e8e4de;
    --accent: #15695f; --on-accent: #ffffff; --tint: #e2efec;
  }
  @media (prefers-color-scheme: dark) {
    :root {
      --page: #181715; --card: #1e1d1b; --text: #ebe8e2; --muted: #b0aba2; --line: #32302d;
      --accent: #62bdb0; --on-accent: #0b211e; --tint: #213a36;
    }
  }
  * { box-sizing: border-box; }
  body {
    margin: 0; min-height: 100vh; display: grid; place-items: center; padding: 24px;
    background: var(--page); color: var(--text);
    font: 15px/1.5 -apple-system, 'Segoe UI', 'Inter', 'Noto Sans', 'Ubuntu', 'Cantarell',
      'Liberation Sans', system-ui, 'PingFang SC', 'Microsoft YaHei', 'Noto Sans CJK SC', sans-serif;
  }
  main {
    width: 100%; max-width: 380px; padding: 40px 32px 24px; text-align: center;
    background: var(--card); border: 1px solid var(--line); border-radius: 16px;
  }
  h1 { margin: 0 0 8px; font-size: 21px; font-weight: 600; line-height: 1.3; }
  h2 { margin: 28px 0 8px; font-size: 13px; font-weight: 500; color: var(--muted); text-align: start; }
  p { margin: 0 0 28px; color: var(--muted); }
  button {
    width: 100%; min-height: 44px; border: 1px solid transparent; border-radius: 10px; padding: 8px 12px;
    background: none; color: inherit; font: inherit; cursor: pointer;
  }
  button:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
  .main { background: var(--accent); color: var(--on-accent); font-weight: 600; }
  .main:hover { filter: brightness(1.08); }
  .other { display: flex; align-items: center; gap: 12px; margin-top: 8px; border-color: var(--line); text-align: start; }
  .other:hover { border-color: var(--accent); }
  .quiet { margin-top: 16px; color: var(--muted); }
  .quiet:hover { color: var(--text); }
  small { display: block; color: var(--muted); }
  .initial {
    display: inline-grid; place-items: center; flex: none; width: 32px; height: 32px; border-radius: 50%;
    background: var(--tint); color: var(--accent); font-weight: 600;
  }
  .large { width: 56px; height: 56px; margin-bottom: 20px; font-size: 22px; }
`;
