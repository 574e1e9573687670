/** The script of the skill library. It calls the desktop application through `nkBridge`, which other browsers lack. */
export const libraryScript = `
const { language, offers, texts } = JSON.parse(document.getElementById('data').textContent);
const bridge = window.nkBridge;
const status = document.getElementById('status');

function addRow(list, { name, description }, action, run) {
  const row = document.createElement('li');
  const text = document.createElement('p');
  const detail = document.createElement('small');
  const button = document.createElement('button');
  text.textContent = name;
  detail.textContent = description;
  text.append(detail);
  button.textContent = action;
  button.setAttribute('aria-label', action + ': ' + name);
  button.addEventListener('click', () => change(button, run));
  row.append(text, button);
  list.append(row);
}

async function change(button, run) {
  button.disabled = true;
  status.textContent = '…';
  try {
    await run();
    status.textContent = '';
  } catch (error) {
    status.textContent = error.code === 'REJECTED_BY_USER' ? texts.declined : error.message;
  }
  await show();
}

async function show() {
  const { installedSkills } = await bridge.invoke('skill.list');
  const known = new Set(installedSkills.flatMap(({ skillId, name }) => [skillId, name]));
  const open = offers.filter(({ id }) => !known.has(id));
  const [offered, installed] = ['offered', 'installed'].map((id) => document.getElementById(id));
  offered.replaceChildren(open.length === 0 ? texts.complete : '');
  installed.replaceChildren();
  for (const offer of open) {
    addRow(offered, offer, texts.install, async () => {
      const { success } = await bridge.invoke('skill.market.install', { folderName: offer.id });
      if (!success) throw new Error(offer.name);
    });
  }
  for (const { skillId, displayNameI18n, descriptionI18n, enabled, ...skill } of installedSkills) {
    const name = displayNameI18n?.[language] ?? skill.name;
    const description = descriptionI18n?.[language] ?? skill.description;
    addRow(installed, { name, description }, enabled ? texts.disable : texts.enable, () =>
      bridge.invoke(enabled ? 'skill.disable' : 'skill.enable', { skillId }));
  }
}

if (bridge) {
  bridge.on('page.themeChanged', ({ theme }) => {
    document.documentElement.style.colorScheme = theme;
  });
  show().catch((error) => { status.textContent = error.message; });
} else {
  status.textContent = texts.outside;
}
`;
