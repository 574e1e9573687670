// Shows in a page that the agent is using it, with a button that stops it.

if (!globalThis.agentIndicator) {
  const visibleMs = 12_000;
  let host;
  let timer;

  function create() {
    const element = document.createElement('nuvikwork-indicator');
    // The page can neither press the button nor change the text.
    const root = element.attachShadow({ mode: 'closed' });
    const bar = document.createElement('div');
    bar.setAttribute('role', 'status');
    bar.style.cssText =
      'position:fixed;z-index:2147483647;bottom:16px;right:16px;display:flex;gap:12px;align-items:center;' +
      'padding:8px 8px 8px 14px;border-radius:10px;background:#1f2430;color:#fff;' +
      'font:14px/1.4 system-ui,sans-serif;box-shadow:0 4px 16px #0006';
    bar.append(chrome.i18n.getMessage('inUse'));
    const stop = document.createElement('button');
    stop.textContent = chrome.i18n.getMessage('stop');
    stop.style.cssText =
      'padding:4px 12px;border:0;border-radius:7px;background:#fff;color:#1f2430;font:inherit;cursor:pointer';
    stop.addEventListener('click', (event) => {
      if (!event.isTrusted) return;
      chrome.runtime.sendMessage({ type: 'stop' });
      hide();
    });
    bar.append(stop);
    root.append(bar);
    return element;
  }

  function hide() {
    clearTimeout(timer);
    host?.remove();
  }

  globalThis.agentIndicator = {
    show() {
      host ??= create();
      if (!host.isConnected) document.documentElement.append(host);
      clearTimeout(timer);
      timer = setTimeout(hide, visibleMs);
    },
    hide,
  };
}
