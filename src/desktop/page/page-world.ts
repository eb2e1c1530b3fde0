import { linkWorlds } from './world-link.ts';

if (top === self) linkWorlds(true); // sub-frames of the same process run this script too, and get no bridge
