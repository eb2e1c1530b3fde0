// The whole icon set in a module of its own, so that the bundler keeps it out of what the window loads at the start.
export { icons } from 'lucide-react';
