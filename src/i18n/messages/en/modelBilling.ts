/**
 * Says that answers draw on the plan named in {plan}.
 */
export default {
  'modelBilling.subscription': 'Answers draw on your {plan} plan.',
};
