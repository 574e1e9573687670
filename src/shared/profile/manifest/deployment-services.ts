import type { ByEnvironment, DeploymentServices } from '../deployments.ts';
import { featureOrigins, serviceOrigins } from '../origins.ts';
import { CN_PRODUCT } from '../product-identity.ts';
import { createNonProductionDeployment } from './nonproduction-deployment.ts';

const brontelDestination = {
  endpoint: `${featureOrigins.metrics}/v1/metrics`,
  tracesEndpoint: `${featureOrigins.metrics}/v1/traces`,
  tenant: 'ingestion_otlp',
};

/** Returns the services of each deployment, or undefined for a product whose profile brings its own. */
export function resolveDefaultDeploymentServices(
  product: string,
): ByEnvironment<DeploymentServices> | undefined {
  if (product !== CN_PRODUCT) return undefined;
  return {
    // Production takes its API origins from the product endpoint record and the sign-in record.
    production: {
      configServiceBaseUrl: serviceOrigins.config,
      modelGatewayBaseUrl: serviceOrigins.models,
      brontelMetrics: { ...brontelDestination, appStage: 'PROD' },
    },
    test: createNonProductionDeployment('test').services,
    staging: {
      ...createNonProductionDeployment('staging').services,
      brontelMetrics: { ...brontelDestination, appStage: 'PRE_PUBLISH' },
    },
  };
}
