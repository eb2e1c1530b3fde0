/*
 * Exposes the version in package.json as the application's own.
 */
import manifest from '../../../package.json' with { type: 'json' };

export const APP_VERSION: string = manifest.version;
