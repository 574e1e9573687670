import {
  CalendarClock,
  Check,
  FileSpreadsheet,
  FileText,
  FolderOpen,
  GraduationCap,
  type LucideIcon,
  Mail,
  Plug,
  Presentation,
  ShieldCheck,
} from 'lucide-react';
import type { ReactNode } from 'react';
import { classNames } from '#renderer/platform/design/class-names.ts';

const pictures = [Conversation, Files, Approval, Tools];

/** Draws a small scene for a feature. Its meaning is in the text beside it. */
export function FeaturePicture({ page }: { page: number }) {
  const Picture = pictures[page % pictures.length]!;
  return (
    <div
      aria-hidden
      className="flex min-h-44 items-center justify-center bg-accent-soft p-6 min-[650px]:min-h-80"
    >
      <div className="w-full max-w-64 animate-rise">
        <Picture />
      </div>
    </div>
  );
}

function Conversation() {
  return (
    <div className="space-y-3">
      <Sheet className="ml-10 flex items-center gap-2">
        <Mail size={16} className="text-accent" />
        <Line width="70%" />
      </Sheet>
      <Sheet className="mr-6 space-y-2.5">
        <Done width="80%" />
        <Done width="55%" />
        <Done width="68%" />
      </Sheet>
    </div>
  );
}

function Files() {
  return (
    <Sheet className="space-y-3">
      <Row icon={FolderOpen} width="45%" />
      <div className="space-y-3 pl-6">
        <Row icon={FileText} width="75%" tint="text-tint-blue" />
        <Row icon={FileSpreadsheet} width="60%" tint="text-tint-green" />
        <Row icon={Presentation} width="68%" tint="text-tint-orange" />
      </div>
    </Sheet>
  );
}

function Approval() {
  return (
    <Sheet className="space-y-4">
      <div className="flex items-center gap-2">
        <ShieldCheck size={20} className="text-accent" />
        <Line width="60%" />
      </div>
      <Line width="90%" />
      <div className="flex justify-end gap-2">
        <span className="h-6 w-14 rounded-control border border-line-strong" />
        <span className="flex h-6 w-14 items-center justify-center rounded-control bg-accent text-on-accent">
          <Check size={14} />
        </span>
      </div>
    </Sheet>
  );
}

function Tools() {
  return (
    <div className="space-y-3">
      <Sheet className="mr-8">
        <Row icon={GraduationCap} width="70%" tint="text-tint-purple" />
      </Sheet>
      <Sheet className="mx-4">
        <Row icon={Plug} width="60%" tint="text-tint-blue" />
      </Sheet>
      <Sheet className="ml-8">
        <Row icon={CalendarClock} width="72%" tint="text-tint-orange" />
      </Sheet>
    </div>
  );
}

function Sheet({ className, children }: { className?: string; children: ReactNode }) {
  return (
    <div className={classNames('rounded-card bg-raised p-4 shadow-floating', className)}>
      {children}
    </div>
  );
}

function Row(props: { icon: LucideIcon; width: string; tint?: string }) {
  const { icon: Icon, width, tint = 'text-accent' } = props;
  return (
    <div className="flex items-center gap-2">
      <Icon size={16} className={classNames('shrink-0', tint)} />
      <Line width={width} />
    </div>
  );
}

function Done({ width }: { width: string }) {
  return <Row icon={Check} width={width} />;
}

/** Stands for a line of text. */
function Line({ width }: { width: string }) {
  return <span className="block h-2 rounded-full bg-line" style={{ width }} />;
}
