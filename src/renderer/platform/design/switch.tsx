import { Switch as Primitive } from 'radix-ui';

interface SwitchProps {
  label: string;
  isOn: boolean;
  isDisabled?: boolean;
  onChange: (isOn: boolean) => void;
}

/** Renders a toggle that takes effect immediately. The caller renders the visible label. */
export function Switch({ label, isOn, isDisabled, onChange }: SwitchProps) {
  return (
    <Primitive.Root
      aria-label={label}
      checked={isOn}
      disabled={isDisabled}
      onCheckedChange={onChange}
      className="h-5 w-9 shrink-0 rounded-full border border-faint p-px transition-colors disabled:opacity-50 data-[state=checked]:border-accent data-[state=checked]:bg-accent"
    >
      <Primitive.Thumb className="block size-4 scale-75 rounded-full bg-faint transition data-[state=checked]:translate-x-4 data-[state=checked]:scale-100 data-[state=checked]:bg-raised" />
    </Primitive.Root>
  );
}
