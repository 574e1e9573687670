import { PREMIUM_LOGIN_POPUP_IPC } from '#shared/embedded-apps/bridge-channels.ts';
import { escapeHtml } from '#shared/escape-html.ts';

export interface LoadFailure {
  heading: string;
  detail: string;
  /** The text of the error. It may come from the remote page. */
  code: string;
  /** True if the sign-in page's certificate failed verification. */
  cert: boolean;
}

export function buildLoadingHtml(): string {
  return page('<p>正在打开登录页…</p>');
}

/** The bridge sends the channel in a button's `data-send`, so the page needs no script of its own. */
export function buildErrorHtml({ heading, detail, code, cert }: LoadFailure): string {
  return page(`
    <h1>${escapeHtml(heading)}</h1>
    ${cert ? '<p>登录页的证书未通过验证，页面未加载。</p>' : ''}
    <p>${escapeHtml(detail)}</p>
    <p><code>${escapeHtml(code)}</code></p>
    <button data-send="${PREMIUM_LOGIN_POPUP_IPC.retry}">重试</button>
    <button data-send="${PREMIUM_LOGIN_POPUP_IPC.openInBrowser}">在默认浏览器中登录</button>`);
}

function page(content: string): string {
  return `<!doctype html>
<html lang="zh-CN">
  <meta charset="utf-8" />
  <meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'" />
  <style>
    :root { color-scheme: light dark; }
    body { margin: 0; min-height: 100vh; display: grid; place-items: center; font: 15px/1.5 system-ui, sans-serif; }
    main { max-width: 380px; padding: 24px; text-align: center; overflow-wrap: anywhere; }
  </style>
  <main>${content}</main>
</html>`;
}
