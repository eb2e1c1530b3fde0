import type { ReactNode } from 'react';
import { Label } from '../../kit/form.tsx';

interface SettingRowProps {
  label: ReactNode;
  /** Of the control that the label names. */
  htmlFor?: string;
  hint?: ReactNode;
  children: ReactNode;
}

/** A name on the left, its control on the right; one below the other where there is no room. */
export function SettingRow({ label, htmlFor, hint, children }: SettingRowProps) {
  return (
    <div className="flex flex-wrap items-center gap-x-6 gap-y-2">
      <div className="min-w-48 flex-1">
        <Label htmlFor={htmlFor} className="min-h-6">
          {label}
        </Label>
        {hint && <p className="text-meta text-muted-foreground text-pretty">{hint}</p>}
      </div>
      {children}
    </div>
  );
}
