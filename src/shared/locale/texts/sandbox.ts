import type { Texts } from '../texts.ts';

/** Texts of the sandbox's approval requests and notices. */
export const sandboxTexts = {
  'sandbox.access.read': { en: 'Let commands read “{name}”', zh: '允许命令读取“{name}”' },
  'sandbox.access.list': { en: 'Let commands list “{name}”', zh: '允许命令列出“{name}”的内容' },
  'sandbox.access.write': { en: 'Let commands change “{name}”', zh: '允许命令修改“{name}”' },
  'sandbox.access.create': { en: 'Let commands create “{name}”', zh: '允许命令创建“{name}”' },
  'sandbox.access.delete': { en: 'Let a command delete “{name}”', zh: '允许命令删除“{name}”' },
  'sandbox.access.rename': { en: 'Let a command move “{name}”', zh: '允许命令移动“{name}”' },
  'sandbox.access.file': {
    en: 'The sandbox keeps the agent from doing this to the file unless you approve.',
    zh: '除非您批准，否则沙箱会阻止助手对此文件执行该操作。',
  },
  'sandbox.access.folder': {
    en: 'The sandbox keeps the agent from doing this unless you approve. It applies to everything in the folder.',
    zh: '除非您批准，否则沙箱会阻止该操作。批准将适用于此文件夹中的所有内容。',
  },
  'sandbox.access.sensitive': {
    en: 'This place is protected: it may hold keys, private data or programs. Approve only if you asked for it.',
    zh: '此位置受保护，其中可能有密钥、私人数据或程序。请仅在确实是您要求的情况下批准。',
  },
  'sandbox.access.coverage': {
    en: 'Allows this for all commands of this task until you quit the app',
    zh: '退出应用前，允许此任务的所有命令执行该操作',
  },
  'sandbox.network.title': { en: 'Connect to {host}', zh: '连接到 {host}' },
  'sandbox.network.summary': {
    en: 'A running command wants to reach this site. It could send data from your files there.',
    zh: '正在运行的命令想要访问此网站，它可能会向该网站发送您文件中的数据。',
  },
  'sandbox.network.coverage': {
    en: 'Allows connections to {host} until you quit the app',
    zh: '退出应用前，允许连接到 {host}',
  },
  'sandbox.hostShell.title': { en: 'Run a command outside the sandbox', zh: '在沙箱外运行命令' },
  'sandbox.hostShell.warning': {
    en: 'This command can read and change all your files.',
    zh: '此命令可以读取和修改您的所有文件。',
  },
  'sandbox.remedy.bubblewrap': {
    en: 'The sandbox needs the program bubblewrap, which is not installed. Install it, then restart the app.',
    zh: '沙箱需要 bubblewrap 程序，但尚未安装。请安装后重新启动应用。',
  },
  'sandbox.remedy.socat': {
    en: 'The sandbox needs the program socat, which is not installed. Install it, then restart the app.',
    zh: '沙箱需要 socat 程序，但尚未安装。请安装后重新启动应用。',
  },
  'sandbox.remedy.appArmor': {
    en: 'This system’s AppArmor rules forbid user namespaces, which the sandbox needs. An administrator can allow them for bubblewrap alone. Then restart the app.',
    zh: '此系统的 AppArmor 规则禁止了沙箱所需的用户命名空间。管理员可以仅为 bubblewrap 放行，之后请重新启动应用。',
  },
  'sandbox.remedy.userNamespaces': {
    en: 'This system forbids user namespaces, which the sandbox needs. An administrator can allow them; in a container, its own settings must allow them. Then restart the app.',
    zh: '此系统禁止了沙箱所需的用户命名空间。管理员可以将其启用；若在容器中运行，则需在容器设置中允许。之后请重新启动应用。',
  },
  'sandbox.fallback.title': { en: 'The sandbox was switched off', zh: '沙箱已关闭' },
  'sandbox.fallback.text': {
    en: 'Commands now run directly on this computer. Switch it on again in Settings, Security. {reason}',
    zh: '命令现在将直接在此电脑上运行。可在“设置 > 安全”中重新开启。{reason}',
  },
} satisfies Texts;
