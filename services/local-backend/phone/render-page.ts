import { pageTexts } from '#shared/locale/page-texts.ts';
import { toTextLanguage } from '#shared/locale/texts.ts';
import { createTranslator, type TextKey } from '#shared/locale/translate.ts';
import { NETWORK_ACCESS_TOOL } from '#shared/mcp/tool-names.ts';
import type { Reply } from '../core/call.ts';
import type { PageTexts } from './page-script.ts';

const policy = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'self'",
  "connect-src 'self'",
  "form-action 'none'",
  "frame-ancestors 'none'",
  "base-uri 'none'",
].join('; ');

/** The actions of the tools that do not say themselves how to show their calls. */
const actionsOfTools = {
  Bash: 'run',
  Read: 'read',
  Write: 'write',
  Edit: 'edit',
  Glob: 'findFiles',
  Grep: 'search',
  WebFetch: 'openPage',
  [NETWORK_ACCESS_TOOL]: 'openPage',
  Skill: 'useSkill',
  Agent: 'delegate',
  AskUserQuestion: 'ask',
  publish_page: 'publishPage',
} as const;

/** Returns every action that a tool can name to show its calls. */
function listActions(): string[] {
  return Object.keys(pageTexts).flatMap(
    (key) => /^chat\.step\.(\w+)\.request$/.exec(key)?.[1] ?? [],
  );
}

/** Returns the page in the phone's language. */
export function renderPage(language: string): Reply {
  const t = createTranslator(language);
  const texts = createTexts(t);
  const title = texts.tasks;
  // "<" would let a text end the script element.
  const data = JSON.stringify(texts).replaceAll('<', String.raw`\u003c`);
  // "nuvikwork-control" keeps out the agent that uses the browser, which could approve its own requests here.
  const html = `<!doctype html>
<html lang="${toTextLanguage(language) === 'zh' ? 'zh-CN' : 'en'}">
<meta charset="utf-8"><meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="nuvikwork-control">
<title>${title}</title><link rel="stylesheet" href="phone.css">
<header>
  <a id="back" href="#" aria-label="${t('phonePage.allTasks')}" hidden>‹</a>
  <h1 id="title" tabindex="-1">${title}</h1>
  <button id="stop" hidden>${t('phonePage.stop')}</button>
</header>
<p id="notice" role="status"></p>
<main>
  <ul id="tasks" hidden></ul>
  <div id="conversation" aria-label="${t('phonePage.conversation')}" role="region" hidden></div>
  <p id="state" role="status"></p>
  <div id="queue"></div>
  <details id="feedback" hidden>
    <summary>${t('feedback.title')}</summary>
    <form>
      <p id="recipient" hidden>${t('phonePage.feedback.staysThere')}</p>
      <textarea id="description" rows="3" maxlength="4000" required
        aria-label="${t('phonePage.feedback.description')}" placeholder="${t('phonePage.feedback.description')}"></textarea>
      <label><input type="checkbox" id="log">
        <span>${t('phonePage.feedback.log')}<small>${t('feedback.package.text')}</small></span></label>
      <button></button>
    </form>
    <p id="delivery" role="status"></p>
  </details>
</main>
<nav id="new" hidden><a class="main" href="#new">${texts.newTask}</a></nav>
<form id="composer" hidden>
  <select id="computer" aria-label="${t('phonePage.computer')}" hidden></select>
  <textarea id="prompt" rows="1" maxlength="15000" required
    aria-label="${t('phonePage.message')}" placeholder="${t('phonePage.message')}"></textarea>
  <button id="send" class="main">${t('phonePage.send')}</button>
</form>
<script type="application/json" id="texts">${data}</script>
<script type="module" src="phone.js"></script>
</html>`;
  const headers = {
    'content-type': 'text/html; charset=utf-8',
    'cache-control': 'no-store',
    // The Origin header of the page's own requests depends on it.
    'referrer-policy': 'same-origin',
    'content-security-policy': policy,
  };
  return { headers, body: html };
}

function createTexts(t: ReturnType<typeof createTranslator>): PageTexts {
  return {
    tasks: t('phonePage.tasks'),
    noTasks: t('phonePage.noTasks'),
    newTask: t('phonePage.newTask'),
    untitled: t('phonePage.untitled'),
    states: {
      idle: t('phonePage.idle'),
      dormant: t('phonePage.idle'),
      starting: t('phonePage.running'),
      running: t('phonePage.running'),
      action_required: t('phonePage.action_required'),
      stopped: t('phonePage.stopped'),
      error: t('phonePage.error'),
    },
    interrupted: t('phonePage.interrupted'),
    computerOff: t('phonePage.computerOff'),
    background: t('phonePage.background'),
    you: t('phonePage.you'),
    file: t('phonePage.file'),
    form: t('phonePage.form'),
    fetchingFile: t('phonePage.fetchingFile'),
    approval: t('phonePage.approval'),
    question: t('phonePage.question'),
    options: {
      allow_once: t('phonePage.allow'),
      allow_always: t('phonePage.allowForTask'),
      reject_once: t('phonePage.refuse'),
    },
    answer: t('phonePage.answer'),
    ownAnswer: t('phonePage.ownAnswer'),
    onComputer: t('phonePage.onComputer'),
    pageAccess: { only_me: t('pages.access.only_me'), anyone: t('pages.access.anyone') },
    useTool: t('phonePage.useTool'),
    explained: t('interaction.intent'),
    denied: t('chat.step.state.denied'),
    colon: t('phonePage.colon'),
    actionsOfTools,
    steps: Object.fromEntries(
      listActions().map((action) => {
        const textOf = (tense: string) => t(`chat.step.${action}${tense}` as TextKey);
        return [action, { request: textOf('.request'), now: textOf('.now'), done: textOf('') }];
      }),
    ),
    pair: t('phonePage.pair'),
    allowOnComputer: t('phonePage.allowOnComputer', { digits: '{digits}' }),
    codeExpired: t('phonePage.codeExpired'),
    reconnecting: t('phonePage.reconnecting'),
    unreachable: t('phonePage.unreachable'),
    queued: t('phonePage.queued'),
    notSent: t('queue.startFailed'),
    paused: t('queue.paused'),
    resume: t('queue.resume'),
    remove: t('queue.remove'),
    failures: {
      DEVICE_OFFLINE: t('phonePage.offline'),
      REMOTE_ACCESS_OFF: t('phonePage.accessOff'),
      SESSION_BUSY: t('phonePage.busy'),
      QUESTION_CLOSED: t('phonePage.closed'),
      FILE_NOT_FOUND: t('phonePage.fileGone'),
      ARTIFACT_TOO_LARGE: t('phonePage.fileTooLarge'),
    },
    away: t('phonePage.away'),
    failed: t('phonePage.failed'),
    feedback: {
      send: t('phonePage.feedback.send'),
      save: t('feedback.save'),
      preparing: t('phonePage.feedback.preparing'),
      uploading: t('feedback.saved'),
      completed: t('feedback.notice.completed'),
      local: t('phonePage.feedback.local'),
      failed: t('phonePage.failed'),
    },
  };
}
