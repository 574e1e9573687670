const t = chrome.i18n.getMessage;
const [status, ask, stopped, toggle] = ['status', 'ask', 'stopped', 'toggle'].map((id) =>
  document.getElementById(id),
);

async function refresh() {
  const state = await chrome.runtime.sendMessage({ type: 'status' });
  if (!state) return;
  const { isConnected, isStopped, isWebPage, tabId } = state;
  status.textContent = t(isConnected ? 'connected' : 'disconnected');
  ask.textContent = t('ask');
  ask.hidden = !isConnected || !isWebPage;
  ask.onclick = async () => {
    if (await chrome.runtime.sendMessage({ type: 'ask', tabId })) window.close();
    else status.textContent = t('askFailed');
  };
  stopped.textContent = t('stopped');
  stopped.hidden = !isStopped;
  toggle.textContent = t(isStopped ? 'allowAgain' : 'stop');
  toggle.hidden = !isConnected || !isWebPage;
  toggle.onclick = async () => {
    await chrome.runtime.sendMessage({ type: isStopped ? 'allow' : 'stop', tabId });
    await refresh();
  };
}

await refresh();
