import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { sha256Hex } from '../../files/digest.ts';
import { noteOffered } from './offered-documents.ts';
import { AGENTS_DOC_NAME, qorHome } from '../qor-home.ts';

// A new version of a document that the user has edited lies beside it until the user has decided.
export interface UpgradeMarker {
  readonly markerPath: string;
  /** The user's document that the marker belongs to. */
  readonly sourcePath: string;
}

/** Folders whose documents come with the application; the home itself has the agents document alone. */
const DOCUMENT_FOLDERS = ['agents', 'skills', 'prompts'] as const;

const MARKER = /\.new(?:\.\d{4}-\d\d-\d\dT[\d-]+Z)?$/;

export function markersOf(path: string): string[] {
  return entriesOf(dirname(path))
    .filter((name) => MARKER.test(name) && name.replace(MARKER, '') === basename(path))
    .map((name) => join(dirname(path), name));
}

export function freeMarkerPath(path: string, taken: readonly string[]): string {
  const plain = `${path}.new`;
  return taken.includes(plain) ? `${plain}.${new Date().toISOString().replace(/[:.]/g, '-')}` : plain;
}

export function listHomeDocUpgradeMarkers(home: string = qorHome()): UpgradeMarker[] {
  const documents = DOCUMENT_FOLDERS.flatMap((folder) =>
    entriesOf(join(home, folder))
      .filter((name) => MARKER.test(name))
      .map((name) => join(home, folder, name.replace(MARKER, ''))),
  );
  return [...new Set([join(home, AGENTS_DOC_NAME), ...documents])].flatMap((sourcePath) =>
    markersOf(sourcePath).map((markerPath) => ({ markerPath, sourcePath })),
  );
}

/** Only what is listed can be read, resolved or dismissed: the path comes from a window. */
function findMarker(markerPath: string, home: string): UpgradeMarker | undefined {
  return listHomeDocUpgradeMarkers(home).find((marker) => marker.markerPath === resolve(markerPath));
}

export function readHomeDocUpgradeMarker(markerPath: string, home: string = qorHome()): string | null {
  const marker = findMarker(markerPath, home);
  return marker ? readText(marker.markerPath) : null;
}

export function readLiveHomeDocument(markerPath: string, home: string = qorHome()): string | null {
  const marker = findMarker(markerPath, home);
  return marker ? readText(marker.sourcePath) : null;
}

/** The user has decided, for the new version or against it: it is not offered again. */
export function settleHomeDocUpgradeMarker(markerPath: string, home: string = qorHome()): boolean {
  const marker = findMarker(markerPath, home);
  if (!marker) return false;
  const digest = sha256Hex(readFileSync(marker.markerPath));
  noteOffered(home, new Map([[relative(home, marker.sourcePath).replaceAll('\\', '/'), digest]]));
  rmSync(marker.markerPath, { force: true });
  return true;
}

function entriesOf(folder: string): string[] {
  try {
    return readdirSync(folder).toSorted();
  } catch {
    return [];
  }
}

function readText(path: string): string | null {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return null;
  }
}
