export type ProviderErrorCategory = 'api-key' | 'rate-limit' | 'context-length' | 'model' | 'network' | 'unknown';

export interface RateLimitDiagnostics {
  kind: 'tokens-per-minute' | 'requests-per-minute' | 'unknown';
  limit?: number;
  used?: number;
  requested?: number;
  retryAfterSeconds?: number;
}

export interface ProviderErrorDiagnostics {
  origin: 'provider' | 'unknown';
  providerType?: string;
  providerCode?: string;
  statusCode?: number;
  isRetryable?: boolean;
  urlHost?: string;
  urlPath?: string;
  messagePreview?: string;
  rateLimit?: RateLimitDiagnostics;
  classification?: string;
}
