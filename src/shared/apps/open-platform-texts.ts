import type { Texts } from '#shared/locale/texts.ts';

/** Loads with the screens. */
export const pageTexts = {
  'openPlatform.allow.title': {
    en: 'Let “{name}” use your account?',
    zh: '允许“{name}”使用您的账号？',
  },
  'openPlatform.allow.text': {
    en: 'The app asks for this. You can withdraw it at any time.',
    zh: '该应用请求以下权限，您可以随时撤销。',
  },
  'openPlatform.allow.install': { en: 'Allow and install', zh: '允许并安装' },
  'openPlatform.allow.nothing': {
    en: 'It asks for nothing in your account.',
    zh: '它不需要访问您账号中的内容。',
  },
  'openPlatform.replace': {
    en: 'This replaces the installed version with an older one.',
    zh: '这会用较旧的版本替换已安装的版本。',
  },
  'openPlatform.package.title': { en: 'Check “{name}” first', zh: '请先确认“{name}”' },
  'openPlatform.package.text': {
    en: 'Nobody has verified this package, or it asks for more than its description says. Install it only if you trust its maker.',
    zh: '该安装包未经验证，或所需权限超出其说明。请仅在信任提供者时安装。',
  },
  'openPlatform.package.install': { en: 'Install anyway', zh: '仍然安装' },
  'openPlatform.allow.action': { en: 'Allow', zh: '允许' },
  'openPlatform.allow.done': {
    en: '“{name}” can use your account',
    zh: '“{name}”可以使用您的账号',
  },
  'openPlatform.access': { en: 'Access to your account…', zh: '账号访问权限…' },
  'openPlatform.withdraw.title': {
    en: 'Stop “{name}” from using your account?',
    zh: '不再允许“{name}”使用您的账号？',
  },
  'openPlatform.withdraw.text': {
    en: 'The app stays installed, but it does not open until you allow this again.',
    zh: '应用会保留，但在您重新允许之前无法打开。',
  },
  'openPlatform.withdraw.action': { en: 'Withdraw', zh: '撤销' },
  'openPlatform.withdraw.done': {
    en: '“{name}” can no longer use your account',
    zh: '“{name}”已无法使用您的账号',
  },
  'openPlatform.withdraw.pending': {
    en: 'The app is removed, but the platform could not be told that it may no longer use your account. Withdraw that on the platform’s website.',
    zh: '应用已卸载，但未能通知开放平台撤销账号访问权限，请前往开放平台网站撤销。',
  },
  'openPlatform.cancel.pending': {
    en: '“{name}” is not installed, but the platform could not be told that it may no longer use your account. Withdraw that on the platform’s website.',
    zh: '“{name}”未安装，但未能通知开放平台撤销账号访问权限，请前往开放平台网站撤销。',
  },
  'openPlatform.working': { en: 'One moment…', zh: '请稍候…' },
  'openPlatform.retry': { en: 'Try again', zh: '重试' },
  'openPlatform.problem.title': { en: '“{name}” is not ready yet', zh: '“{name}”尚未就绪' },
  'openPlatform.installed': { en: '“{name}” is installed', zh: '已安装“{name}”' },

  'openPlatform.error.unknown': {
    en: 'It is not clear whether that worked. Try again: nothing happens twice.',
    zh: '无法确认操作是否成功。请重试，操作不会重复执行。',
  },
  'openPlatform.error.unavailable': {
    en: 'The platform cannot be reached. Check your connection and try again.',
    zh: '无法连接开放平台，请检查网络连接后重试。',
  },
  'openPlatform.error.failed': {
    en: 'The app could not be installed. Try again later. If that does not help, its maker has to repair it.',
    zh: '应用安装失败。请稍后重试；如果仍然失败，需要由提供者修复。',
  },
  'openPlatform.error.changed': {
    en: 'Something has changed in the meantime. Look at it again, then retry.',
    zh: '相关信息已发生变化，请重新查看后再试。',
  },
  'openPlatform.error.incomplete': {
    en: 'The app may not use your account yet. Allow it first.',
    zh: '该应用尚未获得账号访问权限，请先允许。',
  },
  'openPlatform.error.denied': {
    en: 'Your account may not use this app.',
    zh: '您的账号无权使用该应用。',
  },
  'openPlatform.error.gone': { en: 'This app is no longer offered.', zh: '该应用已下架。' },
  'openPlatform.error.conflict': {
    en: 'Another version of this app is installed, from a different source. Remove it first. You can keep its data.',
    zh: '已从其他来源安装了该应用。请先卸载，数据可以保留。',
  },
  'openPlatform.error.installed': { en: 'This app is installed already.', zh: '该应用已安装。' },
  'openPlatform.error.invalid': {
    en: 'This app is damaged or not complete. Its maker has to repair it.',
    zh: '该应用已损坏或不完整，需要由提供者修复。',
  },
  'openPlatform.error.incompatible': {
    en: 'This app needs a newer version of this program. Update the program first.',
    zh: '该应用需要更新版本的本程序，请先更新程序。',
  },
  'openPlatform.error.notReady': {
    en: 'Your apps are not ready yet. Wait a moment and try again.',
    zh: '应用尚未就绪，请稍后重试。',
  },
  'openPlatform.error.busy': {
    en: 'This app is being changed already. Wait until that has finished.',
    zh: '该应用正在处理中，请稍候。',
  },

  'openPlatform.web': { en: 'On the web', zh: '网页应用' },
  'openPlatform.web.remove': { en: 'Remove “{name}”?', zh: '移除“{name}”？' },
  'openPlatform.web.removeAction': { en: 'Remove', zh: '移除' },

  'apps.batch': { en: 'Remove several…', zh: '批量卸载…' },
  'apps.batch.title': { en: 'Which apps do you want to remove?', zh: '要卸载哪些应用？' },
  'apps.batch.text': {
    en: 'What you have stored in them stays, and is there again if you install them again.',
    zh: '您在应用中保存的内容会保留，重新安装后仍可使用。',
  },
  'apps.batch.action': {
    en: { one: 'Remove {count} app', other: 'Remove {count} apps' },
    zh: '卸载 {count} 个应用',
  },
  'apps.batch.done': {
    en: { one: '{count} app is removed', other: '{count} apps are removed' },
    zh: '已卸载 {count} 个应用',
  },
  'apps.batch.failed': { en: 'Not removed: {names}', zh: '未能卸载：{names}' },
} satisfies Texts;
