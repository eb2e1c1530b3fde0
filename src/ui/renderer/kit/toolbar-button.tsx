import { DropdownMenu } from 'radix-ui';
import { createContext, type ReactNode, use } from 'react';
import { Button, type ButtonProps } from './button.tsx';
import { cn } from './class-names.ts';

// A toolbar that runs out of room folds its last buttons into a menu, and sets this around them there.
export const OverflowMenuContext = createContext(false);

export interface ToolbarButtonProps extends ButtonProps {
  menuLabel?: ReactNode;
}

export function ToolbarButton({ menuLabel, className, children, ...rest }: ToolbarButtonProps) {
  if (!use(OverflowMenuContext)) {
    return (
      <Button className={className} {...rest}>
        {children}
      </Button>
    );
  }
  // The menu stays open: what the button itself opens hangs on it.
  return (
    <DropdownMenu.Item asChild onSelect={(event) => event.preventDefault()}>
      <Button className={cn(className, 'w-full! justify-start! px-2!')} {...rest}>
        {children}
        {menuLabel}
      </Button>
    </DropdownMenu.Item>
  );
}
