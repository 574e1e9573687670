import type { Texts } from '#shared/locale/texts.ts';

export const pageTexts = {
  'pages.title': { en: 'Published pages', zh: '已发布的网页' },
  'pages.openPage': { en: 'Open the page', zh: '打开网页' },
  'pages.openLocal': { en: 'Open the page (this computer only)', zh: '打开网页（仅限本机）' },
  'pages.gone': { en: 'This page has been deleted.', zh: '该网页已被删除。' },
  'chat.step.publishPage': { en: 'Published', zh: '已发布' },
  'chat.step.publishPage.now': { en: 'Publishing', zh: '正在发布' },
  'chat.step.publishPage.request': { en: 'Publish a web page', zh: '发布网页' },
  'chat.step.checkPublishing': { en: 'Checked how to publish', zh: '已查看发布方式' },
  'chat.step.checkPublishing.now': { en: 'Checking how to publish', zh: '正在查看发布方式' },
  'chat.step.checkPublishing.request': { en: 'Check how to publish', zh: '查看发布方式' },
  'chat.step.pageDatabase': { en: 'Prepared the page’s database', zh: '已准备网页数据库' },
  'chat.step.pageDatabase.now': { en: 'Preparing the page’s database', zh: '正在准备网页数据库' },
  'chat.step.pageDatabase.request': { en: 'Prepare the page’s database', zh: '准备网页数据库' },

  'pages.text': {
    en: 'Ask the agent to publish a web page, and find it here afterwards.',
    zh: '让助手发布网页后，可以在这里找到它。',
  },
  'pages.empty': { en: 'No published pages yet', zh: '还没有已发布的网页' },
  'pages.empty.text': {
    en: 'In a task, say for example “Make a page for our event and publish it”.',
    zh: '例如在任务中说：“为我们的活动做一个网页并发布”。',
  },
  'pages.reach.this-computer': {
    en: 'The address works on this computer only, while the application is running. Other people cannot open it on their devices.',
    zh: '该地址只能在这台电脑上、应用运行期间打开，其他人无法在自己的设备上访问。',
  },
  'pages.reach.internet': {
    en: 'The address works from anywhere on the internet.',
    zh: '该地址可通过互联网访问。',
  },
  'pages.staticOnly': {
    en: 'Pages with a server program, databases and your own host names are not available here.',
    zh: '此处不支持带服务端程序的网页、数据库和自定义域名。',
  },
  'pages.disabledByEnterprise': {
    en: 'Your organisation does not allow publishing. You can still open and delete your pages.',
    zh: '您的组织不允许发布网页。您仍可以打开和删除已有网页。',
  },
  'pages.unavailable': {
    en: 'Publishing is not available for this account.',
    zh: '此账号无法发布网页。',
  },
  'pages.usage': { en: '{total} of {quota} pages used', zh: '已使用 {total}/{quota} 个网页' },
  'pages.notDeployed': { en: 'Not published yet', zh: '尚未发布' },
  'pages.open': { en: 'Open “{name}”', zh: '打开“{name}”' },
  'pages.openTask': { en: 'Go to the task of “{name}”', zh: '前往“{name}”所属的任务' },
  'pages.copy': { en: 'Copy the address of “{name}”', zh: '复制“{name}”的地址' },
  'pages.delete': { en: 'Delete “{name}”', zh: '删除“{name}”' },
  'pages.delete.title': { en: 'Delete the page “{name}”?', zh: '删除网页“{name}”？' },
  'pages.delete.text': {
    en: 'Its address stops working. The files in the task’s folder are kept.',
    zh: '其地址将失效，任务文件夹中的文件会保留。',
  },
  'pages.delete.action': { en: 'Delete', zh: '删除' },
  'pages.autoPublish': {
    en: 'Update published pages without asking',
    zh: '更新已发布的网页时不再询问',
  },
  'pages.autoPublish.text': {
    en: 'Who may open them stays the same. A new page always needs your confirmation.',
    zh: '访问范围保持不变。发布新网页始终需要您确认。',
  },
  'pages.confirm.who': { en: 'Who may open it', zh: '谁可以打开' },
  'pages.confirm.action': { en: 'Publish', zh: '发布' },
  'pages.confirm.deny': { en: 'Don’t publish', zh: '不发布' },
  'pages.confirm.noModes': {
    en: 'Your account may not publish pages. Ask your administrator.',
    zh: '您的账号无权发布网页，请联系管理员。',
  },
  'pages.confirm.searchMembers': { en: 'Search people', zh: '搜索成员' },
  'pages.confirm.noMembers': { en: 'Nobody was found.', zh: '未找到成员。' },
  'pages.confirm.selected': { en: '{count} selected', zh: '已选 {count} 人' },
  'pages.access.only_me': { en: 'Only me', zh: '仅自己' },
  'pages.access.members': { en: 'People I choose', zh: '指定成员' },
  'pages.access.organization': { en: 'Everyone in my organisation', zh: '组织内所有人' },
  'pages.access.tamblo_user': { en: 'Anyone signed in to Tamblo', zh: '已登录 Tamblo 的用户' },
  'pages.access.tamblo_organization': { en: 'My Tamblo organisation', zh: '我的 Tamblo 组织' },
  'pages.access.anyone': { en: 'Anyone, without signing in', zh: '任何人，无需登录' },
  'pages.hostnames': { en: 'Your host names', zh: '自定义域名' },
  'pages.hostnames.add': { en: 'Add a host name', zh: '添加域名' },
  'pages.hostnames.addFor': { en: 'Add a host name to “{name}”', zh: '为“{name}”添加域名' },
  'pages.hostnames.name': { en: 'Host name', zh: '域名' },
  'pages.hostnames.invalid': {
    en: 'Enter a host name such as www.example.com.',
    zh: '请输入域名，例如 www.example.com。',
  },
  'pages.hostnames.cname': {
    en: 'Point a CNAME record at {target}.',
    zh: '请将 CNAME 记录指向 {target}。',
  },
  'pages.hostnames.remove': { en: 'Remove {hostname}', zh: '移除 {hostname}' },
  'pages.hostnames.remove.text': {
    en: 'The page can no longer be opened under this name.',
    zh: '之后将无法通过该域名打开网页。',
  },
  'pages.hostnames.certificate': { en: 'Certificate', zh: '证书' },
  'pages.hostnames.free': { en: 'Use a free certificate', zh: '使用免费证书' },
  'pages.hostnames.own': { en: 'Use my own certificate', zh: '使用自己的证书' },
  'pages.hostnames.certificateFile': { en: 'Certificate file (PEM)', zh: '证书文件（PEM）' },
  'pages.hostnames.keyFile': { en: 'Private key file (PEM)', zh: '私钥文件（PEM）' },
  'pages.hostnames.choose': { en: 'Choose…', zh: '选择…' },
  'pages.hostnames.badCertificate': {
    en: 'The certificate or the key could not be used. Choose two PEM files.',
    zh: '证书或私钥无法使用，请选择两个 PEM 文件。',
  },
} satisfies Texts;

/** Only the main process and the local back end use these. */
export const mainTexts = {
  'pages.confirm.publish': { en: 'Publish “{name}”?', zh: '发布“{name}”？' },
  'pages.confirm.update': {
    en: 'Update the published page “{name}”?',
    zh: '更新已发布的网页“{name}”？',
  },
  'pages.site.notFound': { en: 'There is no page at this address.', zh: '该地址没有网页。' },
  'pages.site.restricted': {
    en: 'Only its owner may open this page. If it is yours, open it from “Published pages” in the application.',
    zh: '只有所有者可以打开此网页。如果这是您的网页，请从应用的“已发布的网页”中打开。',
  },
  'pages.publish.accessPolicyPrompt': {
    en: 'When you publish the page, apply exactly this access policy, which the user has chosen:',
    zh: '发布网页时，请严格采用用户选择的以下访问策略：',
  },
} satisfies Texts;
