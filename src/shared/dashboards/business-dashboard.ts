/** The name by which the product profile knows the page with the dashboards. */
export const BUSINESS_DASHBOARD_ID = 'ecommerceBusinessDashboard';
