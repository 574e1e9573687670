import type { Texts } from '../texts.ts';

/** Texts for choosing the engine that a model runs on. */
export const engineTexts = {
  'engines.title': { en: 'Agent programs', zh: '智能体程序' },
  'engines.intro': {
    en: 'An agent program carries out tasks with your model. To add one, run its command in a terminal. These programs never see your API keys.',
    zh: '智能体程序借助您的模型执行任务。如需添加，请在终端中运行相应命令。这些程序不会接触到您的 API 密钥。',
  },
  'engines.name.dovri-cli': { en: 'Built-in', zh: '内置' },
  'engines.name.vudivadaz': { en: 'Nuvik Code', zh: 'Nuvik Code' },
  'engines.name.opencode': { en: 'OpenCode', zh: 'OpenCode' },
  'engines.name.codex': { en: 'Codex', zh: 'Codex' },
  'engines.name.zid': { en: 'Zid', zh: 'Zid' },
  'engines.state.ready': { en: 'Ready', zh: '可用' },
  'engines.state.missing': { en: 'Not installed', zh: '未安装' },
  'engines.state.broken': {
    en: 'Cannot be started. Check its installation.',
    zh: '无法启动，请检查安装。',
  },
  'engines.copyCommand': {
    en: 'Copy the command that installs {engine}',
    zh: '复制安装 {engine} 的命令',
  },
  'engines.checkAgain': { en: 'Check again', zh: '重新检查' },
  'engines.choice': { en: 'Agent program', zh: '智能体程序' },
  'engines.choice.text': {
    en: 'Carries out new tasks with {modelName}. Existing tasks keep their program.',
    zh: '使用 {modelName} 执行新任务。现有任务继续使用原程序。',
  },
  'engines.choice.incompatible': {
    en: '{engine} cannot work with this model’s format.',
    zh: '{engine} 不支持此模型的格式。',
  },
  'engines.choice.failed': {
    en: 'This program is no longer available for the model. Choose another one.',
    zh: '该程序已无法用于此模型，请选择其他程序。',
  },
} satisfies Texts;
