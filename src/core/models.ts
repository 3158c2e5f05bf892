/** One AI model that a person can choose. */
export interface ModelOption {
  id: string;
  value: string;
  label: string;
  provider: string;
  providerName: string;
  type: string;
}
