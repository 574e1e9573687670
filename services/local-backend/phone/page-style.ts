/** Matches the colours of the application. */
export const pageStyle = `
:root {
  color-scheme: light dark;
  --canvas: #fdfcfb; --raised: #ffffff; --ink: #22201d; --muted: #625e57; --line: #e8e4de; --line-strong: #d2ccc3;
  --accent: #15695f; --accent-soft: #e2efec; --on-accent: #ffffff; --warning: #855200; --warning-soft: #faf0dc;
  --danger: #b02f28; --sunken: #f3f1ed;
}
@media (prefers-color-scheme: dark) {
  :root {
    --canvas: #1e1d1b; --raised: #272623; --ink: #ebe8e2; --muted: #b0aba2; --line: #32302d; --line-strong: #4a4743;
    --accent: #62bdb0; --accent-soft: #213a36; --on-accent: #0b211e; --warning: #e2b56a; --warning-soft: #3a2f1b;
    --danger: #f0938a; --sunken: #151412;
  }
}
* { box-sizing: border-box; }
[hidden] { display: none !important; }
body {
  margin: 0 auto; max-width: 40rem; min-height: 100dvh; display: flex; flex-direction: column;
  background: var(--canvas); color: var(--ink); accent-color: var(--accent); overflow-wrap: anywhere;
  font: 16px/1.5 -apple-system, 'Segoe UI', 'Inter', 'Noto Sans', system-ui, 'PingFang SC', 'Noto Sans CJK SC', sans-serif;
}
header {
  position: sticky; top: 0; z-index: 1; display: flex; align-items: center; gap: 0.5rem; min-height: 3.5rem;
  padding: env(safe-area-inset-top) 1rem 0; background: var(--canvas); border-bottom: 1px solid var(--line);
}
h1 {
  flex: 1; min-width: 0; margin: 0; overflow: hidden; font-size: 1.125rem; font-weight: 600; outline: none;
  text-overflow: ellipsis; white-space: nowrap;
}
#back {
  display: grid; place-items: center; width: 2.75rem; height: 2.75rem; margin-left: -0.75rem;
  color: inherit; font-size: 1.75rem; line-height: 1; text-decoration: none;
}
button {
  min-height: 2.75rem; padding: 0.25rem 1rem; border: 1px solid var(--line-strong); border-radius: 0.625rem;
  background: var(--raised); color: inherit; font: inherit;
}
button:disabled { opacity: 0.5; }
.main { border-color: transparent; background: var(--accent); color: var(--on-accent); font-weight: 600; }
:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
#notice:not(:empty) { margin: 1rem 1rem 0; padding: 0.75rem 1rem; border-radius: 0.75rem; background: var(--accent-soft); }
#notice:empty, #state:empty { margin: 0; }
main { flex: 1; padding: 0 1rem 1rem; }
#tasks { margin: 0; padding: 0; list-style: none; }
#tasks li { border-bottom: 1px solid var(--line); }
#tasks a { display: block; padding: 0.75rem 0; color: inherit; text-decoration: none; }
small, #state, .step { color: var(--muted); }
small { display: block; font-size: 0.875rem; }
.waiting { color: var(--warning); font-weight: 600; }
.mine { margin: 1.25rem 0 1.25rem 2.5rem; padding: 0.625rem 0.875rem; border-radius: 0.875rem; background: var(--accent-soft); }
.mine, .text p, .text li { white-space: pre-wrap; }
.text > * { margin: 0.75rem 0; }
.text h2 { font-size: 1.0625rem; }
.text a { color: var(--accent); }
.text ul, .text ol { padding-left: 1.5rem; }
.text pre, .text table { display: block; overflow-x: auto; }
.text pre { padding: 0.625rem; border-radius: 0.5rem; background: var(--sunken); }
.text code { font: 0.875em/1.5 ui-monospace, monospace; }
.text th, .text td { padding: 0.25rem 0.75rem 0.25rem 0; border-bottom: 1px solid var(--line); text-align: left; }
.text blockquote { padding-left: 0.75rem; border-left: 3px solid var(--line-strong); color: var(--muted); }
.text hr { border: 0; border-top: 1px solid var(--line); }
.step { margin: 0.375rem 0; overflow: hidden; font-size: 0.875rem; text-overflow: ellipsis; white-space: nowrap; }
.answers { white-space: pre-wrap; }
.queued { display: flex; align-items: center; justify-content: space-between; gap: 0.75rem; margin: 0.375rem 0; }
.queued button { flex: none; }
.unseen { position: absolute; width: 1px; height: 1px; overflow: hidden; clip-path: inset(50%); }
#state.failure { color: var(--danger); }
.ask { margin: 1rem 0; padding: 1rem; border: 1px solid var(--warning); border-radius: 0.875rem; background: var(--warning-soft); }
.ask h2 { margin: 0 0 0.5rem; font-size: 1rem; }
.ask p { margin: 0 0 0.5rem; }
.ask pre {
  overflow-wrap: anywhere; margin: 0 0 0.75rem; padding: 0.625rem; border-radius: 0.5rem;
  background: var(--canvas); font: 0.8125rem/1.5 ui-monospace, monospace; white-space: pre-wrap;
}
.ask .notes { white-space: pre-wrap; overflow-wrap: anywhere; }
.ask fieldset { margin: 0 0 0.75rem; padding: 0; border: 0; }
.ask legend { margin-bottom: 0.25rem; padding: 0; }
.ask label { display: flex; align-items: center; gap: 0.625rem; min-height: 2.75rem; padding: 0.25rem 0; }
.ask input[type='text'] { width: 100%; min-height: 2.75rem; }
#feedback { margin-top: 1.5rem; color: var(--muted); }
#feedback summary { min-height: 2.75rem; padding: 0.5rem 0; }
#feedback form { display: grid; gap: 0.5rem; justify-items: start; color: var(--ink); }
#feedback form p { margin: 0; }
#feedback textarea { width: 100%; }
#feedback label { display: flex; align-items: center; gap: 0.625rem; min-height: 2.75rem; }
/* A second tap must not answer a card that has just appeared. */
.ask button { animation: settle 1ms 400ms backwards; }
@keyframes settle { from, to { pointer-events: none; } }
.buttons { display: flex; flex-wrap: wrap; gap: 0.5rem; }
form#composer, #new {
  position: sticky; bottom: 0; display: flex; flex-wrap: wrap; align-items: end; gap: 0.5rem;
  padding: 0.75rem 1rem calc(0.75rem + env(safe-area-inset-bottom)); background: var(--canvas); border-top: 1px solid var(--line);
}
#new a {
  flex: 1; min-height: 2.75rem; padding: 0.625rem 1rem; border-radius: 0.625rem; text-align: center; text-decoration: none;
}
select { flex: 1 0 100%; min-width: 0; min-height: 2.75rem; }
textarea, select, input[type='text'] {
  padding: 0.625rem 0.75rem; border: 1px solid var(--line-strong); border-radius: 0.625rem;
  background: var(--raised); color: inherit; font: inherit;
}
textarea { flex: 1; min-width: 0; max-height: 10rem; resize: none; field-sizing: content; }
`;
